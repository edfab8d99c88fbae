import { estruturaParaTexto, type StructurePlan } from './plan'

/** Tells a model to make a plan instead of answering. */
export const ESTRUTURA_DIRECTIVE = `Você está no MODO ESTRUTURA: não responda ao pedido. Sua única tarefa agora é montar o plano de ataque, que a pessoa vai revisar antes de qualquer resposta.

Responda SOMENTE com um JSON válido (sem markdown, sem cercas, sem comentários), exatamente nesta forma:
{"resumo": "1 a 3 frases com a abordagem geral", "tema": "nome do ramo ou tema de um plano ANTERIOR que este pedido aprofunda; vazio quando o assunto é novo", "ramos": [{"nome": "Técnico", "detalhe": "o que este ângulo vai analisar"}], "perguntas": ["pergunta-chave a responder antes de decidir"], "passos": ["próximo passo sugerido"]}

Regras:
- 3 a 6 ramos com nomes curtos, nos ângulos que servem ao assunto: técnico, criativo, gestão, riscos, financeiro, UX e outros.
- 2 a 5 perguntas e 2 a 6 passos.
- Tudo específico do assunto do pedido, nada genérico.
- Nada além do JSON.`

/** Tells a model to answer with a prompt that can be used again. */
export const TEMPLATE_DIRECTIVE = `A pessoa quer um PROMPT-TEMPLATE reutilizável para este pedido. Não execute o pedido. Responda com:
1. uma linha que explica o template;
2. o template inteiro dentro de um único bloco de código, com marcadores no formato {{assim}} para tudo o que varia;
3. uma linha final "Nome sugerido: ..." com um nome de arquivo curto.`

/** Tells a model about the thread's latest plan, so that the next one continues it. */
export const continuationDirective = (plan: StructurePlan) => {
  const names = plan.ramos.map(({ nome }) => nome).filter(Boolean)
  return [
    `A thread JÁ tem uma estrutura anterior. Conhecimento adquirido nela:\n${estruturaParaTexto(plan)}`,
    plan.executado && `Executado até agora: ${plan.executado}`,
    names.length && `Temas/ramos já mapeados: ${names.join(', ')}.`,
    `\nA pessoa fez um NOVO pedido. Foque o plano nele: não repita perguntas já respondidas nem ramos já cobertos, e parta das decisões e do conhecimento da estrutura anterior.\nSobre "tema": se o pedido aprofunda um ramo já mapeado, use o nome exato desse ramo; se ele sai do escopo do primeiro plano, deixe o texto vazio.`,
  ]
    .filter(Boolean)
    .join('\n')
}
