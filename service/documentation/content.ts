import { INTEGRATIONS, type Switches } from '../../common/access'
import type { Role } from '../../common/invites'

/** Texts are Portuguese, and are translated where they are shown. */
export const ROLES: { id: Role; name: string; about: string }[] = [
  {
    id: 'superadmin',
    name: 'SuperAdmin',
    about: 'Administra a plataforma inteira: pessoas, empresas, IAs, limites e instruções.',
  },
  {
    id: 'orgadmin',
    name: 'Admin de empresa',
    about: 'Administra a própria empresa, dentro do teto que a plataforma dá a ela.',
  },
  {
    id: 'member',
    name: 'Membro',
    about: 'Trabalha com o que a empresa oferece: IAs, apps de projetos, instruções e bases de conhecimento.',
  },
  { id: 'domestic', name: 'Doméstico', about: 'Usa o Velmora por conta própria, sem empresa.' },
]

/** Where a role may do something: everywhere, only in its own organisation or account, or nowhere. */
export type Reach = 'all' | 'own' | 'none'

/** What each role may do, in the order of `ROLES`. */
export const ABILITIES: [what: string, ...reach: [Reach, Reach, Reach, Reach]][] = [
  ['Conversar com as IAs, guardar threads e analisar documentos', 'all', 'all', 'all', 'all'],
  ['Cadastrar APIs e servidores MCP para uso próprio', 'all', 'all', 'all', 'all'],
  ['Publicar threads e abrir salas CO-OP', 'all', 'all', 'all', 'all'],
  ['Criar e limpar bases de conhecimento de projetos', 'all', 'own', 'none', 'own'],
  ['Convidar pessoas, mudar papéis e desativar contas', 'all', 'own', 'none', 'none'],
  ['Definir cotas e integrações de pessoas e papéis', 'all', 'own', 'none', 'none'],
  ['Cadastrar IAs, servidores MCP e apps de projetos para a equipe', 'all', 'own', 'none', 'none'],
  ['Escrever as instruções que as conversas seguem', 'all', 'own', 'none', 'none'],
  ['Criar empresas, definir o teto delas e nomear quem as administra', 'all', 'none', 'none', 'none'],
  ['Escolher os provedores de busca e o limite diário de mensagens', 'all', 'none', 'none', 'none'],
  ['Ler e resolver os erros reportados', 'all', 'none', 'none', 'none'],
]

export const REACH: Record<Reach, string> = {
  all: 'Sim',
  own: 'Só na própria empresa ou conta',
  none: 'Não',
}

/** Explains which setting counts where there are several. */
export const PRECEDENCE = [
  'O que foi definido para a própria pessoa vale primeiro.',
  'Sem isso, vale o perfil do papel dela na empresa; sem ele, o padrão da plataforma para o papel.',
  'O teto da empresa limita tudo o que vem antes: o que está desligado nele fica desligado para todos.',
  'Uma cota 0 não tem limite; sob um teto de 50, ela significa 50.',
  'As cotas recomeçam à meia-noite UTC.',
]

/** For each integration, whether it is on for each role, unless an organisation or a person has another setting. */
export const integrationsNow = (standards: Partial<Record<Role, Switches>>) =>
  INTEGRATIONS.map(({ id, label }) => ({ label, on: ROLES.map(role => standards[role.id]?.[id] ?? true) }))

/** Settings for a service that needs more than one machine. */
export const MULTI_MACHINE_SETTINGS: [names: string, what: string][] = [
  ['`FIREBASE_CONFIG`, `FIREBASE_SERVICE_ACCOUNT`', 'contas e banco ao vivo num projeto hospedado'],
  ['`DATABASE_URL`, `DATABASE_TOKEN`', 'um servidor libSQL no lugar do banco local'],
  ['`APP_CHECK_RECAPTCHA_V3_SITE_KEY`', 'a proteção do projeto hospedado contra robôs'],
]
