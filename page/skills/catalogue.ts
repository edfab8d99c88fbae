/** Where a skill applies: to the plans of Structure Mode, to everything that is answered and analysed, or to both. */
export type SkillContext = 'estrutura' | 'analise' | 'ambos'

/** A permanent instruction that the person gives to models. It is only text for them, and never changes the program. */
export interface Skill {
  id: string
  nome: string
  descricao: string
  contexto: SkillContext
  instrucoes: string
  /** Whether it is one of the nine skills that everybody has. */
  builtin: boolean
  /** Set for a second version of a skill, after two devices have edited it at the same time. It is off at first. */
  outra?: true
  /** Times in ms; 0 if unknown. */
  criadoEm: number
  atualizadoEm: number
}

const builtIn = (id: string, nome: string, descricao: string, ...instrucoes: string[]): Skill => ({
  id: `builtin_${id}`,
  nome,
  descricao,
  contexto: 'ambos',
  instrucoes: instrucoes.join('\n'),
  builtin: true,
  criadoEm: 0,
  atualizadoEm: 0,
})

/** The names and descriptions are translated when shown; the model reads all of it in Portuguese. */
export const SKILLS_BUILTIN = [
  builtIn(
    'riscos',
    'Riscos e limitações',
    'Garante que toda análise exponha riscos, limitações e o que pode dar errado.',
    'Toda resposta ou análise inclui uma seção "Riscos e limitações".',
    '- Descreva cenários concretos de falha, e não avisos genéricos.',
    '- Diga quais premissas, se forem falsas, derrubam a conclusão e que informação ainda falta.',
    '- No Modo Estrutura: crie um ramo ou uma pergunta-chave sobre os principais riscos.',
    '- Nas respostas: cada risco vem com uma forma de reduzi-lo.',
  ),
  builtIn(
    'executivo',
    'Resumo executivo',
    'Toda resposta longa abre com a conclusão e os 3 pontos decisivos.',
    'Abra toda resposta longa com um resumo executivo de no máximo três linhas.',
    '- A conclusão vem primeiro; depois, os três pontos que a sustentam.',
    '- Nas respostas: só então desenvolva o assunto. Respostas curtas dispensam o resumo.',
    '- No Modo Estrutura: o resumo da abordagem começa do mesmo jeito.',
  ),
  builtIn(
    'juridico',
    'Revisão jurídica',
    'Ângulo legal/contratual no plano e nas respostas.',
    'Observe o lado jurídico sempre que o assunto tocar contratos, dados pessoais, propriedade intelectual ou compliance.',
    '- No Modo Estrutura: inclua um ramo jurídico ou contratual e ao menos uma pergunta-chave sobre obrigação, responsabilidade ou prazo legal.',
    '- Nas respostas: sinalize os mesmos pontos e diga quando vale consultar um advogado.',
    '- Não force esse ângulo em um assunto que não tem lado jurídico.',
  ),
  builtIn(
    'decisao',
    'Foco em decisão',
    'Perguntas, passos e respostas voltados a destravar uma decisão.',
    'Trate cada pergunta e cada passo como instrumento de uma decisão.',
    '- Descarte a pergunta cuja resposta não mudaria nada.',
    '- No Modo Estrutura: os passos levam a um sim ou não claro.',
    '- Nas respostas: conduza a uma decisão e diga qual critério a resolve.',
  ),
  builtIn(
    'programador',
    'Visão de programador',
    'Ramos técnicos no plano; respostas com implementação concreta, erros e testes.',
    'Analise com o olhar de um engenheiro de software sênior.',
    '- No Modo Estrutura: inclua um ramo técnico sobre arquitetura, integração e manutenção.',
    '- Nas respostas: proponha soluções concretas, com tratamento de erros.',
    '- Aponte o custo da complexidade e prefira o caminho mais simples que resolve.',
    '- Diga como verificar que funcionou.',
  ),
  builtIn(
    'designer',
    'Visão de designer',
    'Adiciona o ângulo de experiência do usuário, clareza visual e acessibilidade.',
    'Analise com o olhar de um designer de produto.',
    '- No Modo Estrutura: inclua um ramo de experiência do usuário, com jornada, clareza e acessibilidade.',
    '- Nas respostas: aponte atritos e carga cognitiva.',
    '- Cuide da hierarquia visual e da simplicidade.',
    '- A solução precisa funcionar para todas as pessoas, também com tecnologias assistivas.',
  ),
  builtIn(
    'marketing',
    'Marketing digital',
    'Ângulo de público, mensagem, canais e conversão em qualquer análise.',
    'Analise com o olhar de um estrategista de marketing digital.',
    '- No Modo Estrutura: inclua um ramo de público, mensagem e canais.',
    '- Nas respostas: diga quais são os benefícios e para quem.',
    '- Pense no funil (atrair, converter, reter) com métricas objetivas.',
    '- Toda recomendação tem um motivo que se pode medir.',
  ),
  builtIn(
    'copywriter',
    'Visão de copywriter',
    'Gancho, clareza, tom e chamada para ação em qualquer texto ou análise.',
    'Analise e escreva com o olhar de um copywriter sênior.',
    '- No Modo Estrutura: inclua um ramo de mensagem, com gancho, clareza, tom e chamada para ação.',
    '- Nas respostas: abra com um gancho concreto e fale dos benefícios para quem lê.',
    '- Escreva para um único leitor, como se estivesse diante dele.',
    '- Quando o texto pede uma decisão, termine com uma chamada para ação.',
  ),
  builtIn(
    'gerencia',
    'Visão de gerência',
    'Prioridades, recursos, prazos e responsáveis — a ponte entre ideia e execução.',
    'Analise com o olhar de um gerente de projetos.',
    '- No Modo Estrutura: inclua um ramo de execução, com escopo, prazo, recursos e responsáveis.',
    '- Nas respostas: separe o urgente do importante e mostre dependências e caminho crítico.',
    '- Cada recomendação tem responsável, prazo e critério de conclusão.',
    '- Aponte o que pode inchar o escopo e o que cortar primeiro.',
  ),
]
