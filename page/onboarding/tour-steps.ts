import type { Services } from '../kernel/services'
import type { Thread } from '../threads/thread'

export interface TourStep {
  /** The selector of the element that the step explains. If neither it nor `within` is visible, the text is in the middle. */
  anchor: string
  /** The selector of the button under which a narrow screen hides the element. */
  within?: string
  /** Portuguese, as the example is; both are translated when shown. */
  text: string
  example?: string
  /** The screen that the step needs. */
  screen?: 'grid' | 'chat'
  /** The mode that the prompt box shows meanwhile. */
  mode?: Thread['mode']
  /** Without this feature the step is left out. */
  feature?: keyof Services
  choosesKind?: boolean
}

export const TOUR: TourStep[] = [
  {
    anchor: '#gridView',
    screen: 'grid',
    text: 'Suas conversas vivem aqui! Crie threads, organize em projetos e volte quando quiser.',
  },
  {
    anchor: '#foldersSection',
    within: '.top > .mobile-only',
    screen: 'grid',
    text: 'Dica: crie projetos para agrupar threads — tipo "Site novo" ou "Campanha Q3".',
  },
  {
    anchor: '.ai-config',
    screen: 'chat',
    mode: 'codigo',
    text: 'Três modos na mesma thread: Texto escreve e revisa com você, Código programa junto e pré-visualiza o resultado sem sair da conversa, Imagem cria e edita arte. Troque pelo seletor quando quiser — para projetos maiores, o app desktop traz o Agente de Código.',
  },
  {
    anchor: '.prompt',
    screen: 'chat',
    text: 'É aqui que tudo começa: escreva o seu pedido e envie. A IA responde no modo escolhido — Tracker e Estrutura são os switches da barra, e a Busca consulta a web antes de responder.',
  },
  {
    anchor: '[data-tour="skills"]',
    within: '.thread-menu',
    screen: 'chat',
    feature: 'skills',
    text: 'Contexto e Skills: instruções permanentes que moldam o jeito da IA responder. Abra o painel e ative as que combinam com você.',
    example: 'Experimente ativar "Responda sempre em tópicos curtos"',
  },
  {
    anchor: '[data-tour="knowledge"]',
    within: '.thread-menu',
    screen: 'chat',
    feature: 'knowledge',
    text: 'Base de Conhecimento: suba seus arquivos (.md, .pdf, .docx...) e a IA passa a usá-los como referência nas respostas.',
    example: 'Ex.: suba o manual da sua marca e peça posts no tom certo',
  },
  {
    anchor: '[data-tour="coop"]',
    within: '.thread-menu',
    screen: 'chat',
    feature: 'coop',
    text: 'CO-OP: convide outra pessoa para escrever junto nesta thread, em tempo real — ótimo para revisar textos a quatro mãos.',
  },
  {
    anchor: '#settingsBtn',
    within: '.top > .mobile-only',
    text: 'Suas APIs e a Aparência (temas e fontes) ficam em Configurações. Seu perfil e o idioma abrem pela sua foto, no topo da tela inicial.',
  },
  {
    anchor: '.thread-kind-badge',
    screen: 'chat',
    choosesKind: true,
    text: 'Último passo: como esta thread deve funcionar? Sincronizada guarda tudo na sua conta, disponível em qualquer aparelho. Modo Cofre é privacidade total: a conversa fica só neste aparelho, sem passar pela nuvem. Dá para trocar depois pelo selinho no topo.',
  },
]
