const PT = {
  carregando: 'Carregando…',
  naoEncontrada: 'Link inválido ou desativado',
  naoEncontradaSub: 'O dono da thread pode ter desativado o link público. Peça um link novo.',
  readMore: 'Criar minha conta gratuita',
  somenteLeitura: 'Somente leitura',
  publica: 'thread pública',
  mensagens: 'Mensagens',
  autor: 'Autor',
}

const TR: Record<string, typeof PT> = {
  en: {
    carregando: 'Loading…',
    naoEncontrada: 'Invalid or disabled link',
    naoEncontradaSub: 'The thread owner may have turned off the public link. Ask for a new one.',
    readMore: 'Create my free account',
    somenteLeitura: 'Read-only',
    publica: 'public thread',
    mensagens: 'Messages',
    autor: 'Author',
  },
  es: {
    carregando: 'Cargando…',
    naoEncontrada: 'Enlace inválido o desactivado',
    naoEncontradaSub: 'El dueño del hilo pudo desactivar el enlace público. Pide uno nuevo.',
    readMore: 'Crear mi cuenta gratuita',
    somenteLeitura: 'Solo lectura',
    publica: 'hilo público',
    mensagens: 'Mensajes',
    autor: 'Autor',
  },
  zh: {
    carregando: '加载中…',
    naoEncontrada: '链接无效或已停用',
    naoEncontradaSub: '线程所有者可能已关闭公共链接，请索取新链接。',
    readMore: '创建我的免费账户',
    somenteLeitura: '只读',
    publica: '公开话题',
    mensagens: '消息',
    autor: '作者',
  },
  ru: {
    carregando: 'Загрузка…',
    naoEncontrada: 'Недействительная или отключённая ссылка',
    naoEncontradaSub: 'Владелец треда мог отключить публичную ссылку. Запросите новую.',
    readMore: 'Создать бесплатный аккаунт',
    somenteLeitura: 'Только чтение',
    publica: 'публичный тред',
    mensagens: 'Сообщений',
    autor: 'Автор',
  },
}

/** What this page says itself, in the browser's language: it loads too little to know the program's words. */
export const textsFor = (language = '') => TR[language.slice(0, 2).toLowerCase()] ?? PT

/** These stay as they are: strangers of all languages know them. */
export const FIXED = { theme: 'Theme', made: 'Made with Velmora · ' }
