import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js'
import type { AuthorizationParams, OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js'
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js'
import type { AuthInfo } from '@modelcontextprotocol/sdk/server/auth/types.js'
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import type { OAuthClientInformationFull, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { CallToolRequestSchema, type CallToolResult, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { atTheEnd } from './kit'

/** A tool of the server: `properties` describes its arguments, `run` executes it. */
export interface ServedTool {
  description: string
  properties?: Record<string, object>
  run(args: Record<string, unknown>): CallToolResult['content'] | Promise<CallToolResult['content']>
}

const text = (text: string) => [{ type: 'text' as const, text }]

const TOOLS: Record<string, ServedTool> = {
  somar: {
    description: 'Soma dois números.',
    properties: { a: { type: 'number' }, b: { type: 'number' } },
    run: ({ a, b }) => text(`${Number(a) + Number(b)}`),
  },
}

/** An OAuth provider that signs people in when they follow the link on its page. */
const newOAuthProvider = () => {
  const clients = new Map<string, OAuthClientInformationFull>()
  const codes = new Map<string, AuthorizationParams>()
  const keys = new Map<string, AuthInfo>()
  const refreshTokens = new Map<string, AuthInfo>()

  const issueTokens = ({ clientId, scopes, resource }: Omit<AuthInfo, 'token'>): OAuthTokens => {
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID(), token_type: 'Bearer', expires_in: 3600 }
    const info = { clientId, scopes, resource, expiresAt: Date.now() / 1000 + 3600, token: tokens.access_token }
    keys.set(tokens.access_token, info)
    refreshTokens.set(tokens.refresh_token, info)
    return tokens
  }

  const provider: OAuthServerProvider = {
    clientsStore: {
      getClient: id => clients.get(id),
      registerClient(metadata) {
        const client = metadata as OAuthClientInformationFull
        clients.set(client.client_id, client)
        return client
      },
    },
    async authorize(_, params, answer: ServerResponse) {
      const code = randomUUID()
      codes.set(code, params)
      const redirect = new URL(params.redirectUri)
      redirect.searchParams.set('code', code)
      redirect.searchParams.set('state', params.state ?? '')
      answer.setHeader('Content-Type', 'text/html; charset=utf-8')
      answer.end(`<h1>Serviço de exemplo</h1><a href="${redirect.href.replaceAll('&', '&amp;')}">Permitir</a>`)
    },
    challengeForAuthorizationCode: async (_, code) => codes.get(code)!.codeChallenge,
    async exchangeAuthorizationCode({ client_id: clientId }, code) {
      const { scopes = [], resource } = codes.get(code)!
      codes.delete(code)
      return issueTokens({ clientId, scopes, resource })
    },
    async exchangeRefreshToken(_, token) {
      const info = refreshTokens.get(token)
      if (!info) throw new InvalidGrantError('unknown')
      refreshTokens.delete(token)
      return issueTokens(info)
    },
    async verifyAccessToken(token) {
      const info = keys.get(token)
      if (!info) throw new InvalidTokenError('unknown')
      return info
    },
  }
  return { provider, clients, keys, refreshTokens }
}

export interface ToolServer {
  url: string
  tools: Record<string, ServedTool>
  /** All messages that the server has received, in order. */
  requests: { method: string; headers: IncomingMessage['headers']; params?: Record<string, unknown> }[]
  /** Announces to all clients that the list of tools has changed. */
  announceTools(): Promise<unknown>
  /** Forgets all sessions, as a restarted server does. */
  forgetSessions(): void
  /** Cuts all connections, even during a call. */
  breakOff(): void
  /** The registered programs, keys and refresh tokens of the sign-in. Tests clear them to make the server forget. */
  login: Omit<ReturnType<typeof newOAuthProvider>, 'provider'>
}

/** Starts a tool server (MCP) with the official SDK, for pages of any origin. With `login`, people have to sign in. */
export const startToolServer = async ({ login = false } = {}): Promise<ToolServer> => {
  const app = createMcpExpressApp()
  const listener = app.listen(0, '127.0.0.1')
  await new Promise(done => listener.once('listening', done))
  atTheEnd(() => {
    listener.closeAllConnections()
    listener.close()
  })
  const origin = `http://127.0.0.1:${(listener.address() as AddressInfo).port}`
  const sessions = new Map<string, StreamableHTTPServerTransport>()
  const protocols = new Set<Server>()
  const { provider, ...loginState } = newOAuthProvider()
  const server: ToolServer = {
    url: `${origin}/mcp`,
    tools: { ...TOOLS },
    requests: [],
    announceTools: () => Promise.all([...protocols].map(protocol => protocol.sendToolListChanged())),
    forgetSessions: () => sessions.clear(),
    breakOff: () => listener.closeAllConnections(),
    login: loginState,
  }

  const startSession = () => {
    const protocol = new Server({ name: 'exemplo', version: '1' }, { capabilities: { tools: { listChanged: true } } })
    protocols.add(protocol)
    protocol.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: Object.entries(server.tools).map(([name, { description, properties = {} }]) => ({
        name,
        description,
        inputSchema: { type: 'object' as const, properties },
      })),
    }))
    protocol.setRequestHandler(CallToolRequestSchema, async ({ params }) => ({
      content: await server.tools[params.name].run(params.arguments ?? {}),
    }))
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: id => void sessions.set(id, transport),
    })
    return protocol.connect(transport).then(() => transport)
  }

  type McpRequest = IncomingMessage & { body?: { method: string; params?: Record<string, unknown> } }
  app.use((request: McpRequest, response: ServerResponse, next: () => void) => {
    response.setHeader('Access-Control-Allow-Origin', '*')
    response.setHeader(
      'Access-Control-Allow-Headers',
      'Content-Type, Authorization, Mcp-Session-Id, MCP-Protocol-Version',
    )
    response.setHeader('Access-Control-Expose-Headers', 'Mcp-Session-Id, WWW-Authenticate')
    if (request.method !== 'OPTIONS') return next()
    response.statusCode = 204
    response.end()
  })
  if (login) {
    const issuerUrl = new URL(origin)
    app.use(mcpAuthRouter({ provider, issuerUrl, resourceServerUrl: new URL(server.url), scopesSupported: ['tools'] }))
    const resourceMetadataUrl = `${origin}/.well-known/oauth-protected-resource/mcp`
    app.use('/mcp', requireBearerAuth({ verifier: provider, resourceMetadataUrl }))
  }
  app.get('/mcp', (request: McpRequest, response: ServerResponse) => {
    const transport = sessions.get(`${request.headers['mcp-session-id']}`)
    return transport ? transport.handleRequest(request, response) : response.writeHead(404).end()
  })
  app.post('/mcp', async (request: McpRequest, response: ServerResponse) => {
    const { method = '', params } = request.body ?? {}
    server.requests.push({ method, params, headers: request.headers })
    const id = request.headers['mcp-session-id']
    const transport = id ? sessions.get(`${id}`) : await startSession()
    if (transport) return transport.handleRequest(request, response, request.body)
    response.writeHead(404, { 'Content-Type': 'application/json' })
    response.end('{"jsonrpc":"2.0","error":{"code":-32001,"message":"Session not found"},"id":null}')
  })
  return server
}
