/*
 * A stand-in for `opencode` on machines where it isn't installed. It has the routes and events that the desktop uses, and passes
 * on the answers of the given model. It has no tools, but loads the desktop's plugin, without which no session starts.
 */
import { createServer } from 'node:http'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import { json } from 'node:stream/consumers'

const { provider, plugin } = JSON.parse(process.env.OPENCODE_CONFIG_CONTENT)
const login = `Basic ${Buffer.from(`opencode:${process.env.OPENCODE_SERVER_PASSWORD}`).toString('base64')}`

/** The messages of each session. */
const sessions = new Map()
const busy = new Set()
const listeners = new Set()

// Ids start at the current time, since the page stores conversations, and none of their ids may occur again after a restart.
let lastId = Date.now()
const newId = kind => `${kind}_${++lastId}`

const sendEvent = (type, properties) => {
  for (const listener of listeners) listener.write(`data: ${JSON.stringify({ payload: { type, properties } })}\n\n`)
}

const ask = async (messages, { providerID, modelID }) => {
  const history = messages.map(({ info, parts }) => ({ role: info.role, content: parts[0].text }))
  const { body } = await fetch(`${provider[providerID].options.baseURL}/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${process.env.VELMORA_KEY}`, 'content-type': 'application/json' },
    body: JSON.stringify({ model: modelID, stream: true, messages: history }),
  })
  return createInterface(Readable.fromWeb(body))
}

const takeTurn = async (sessionID, { model, parts }) => {
  const messages = sessions.get(sessionID)
  const add = (role, text, extra) => {
    const info = { id: newId('msg'), sessionID, role, time: { created: Date.now() }, ...extra }
    const message = { info, parts: [{ id: newId('prt'), sessionID, messageID: info.id, type: 'text', text }] }
    messages.push(message)
    sendEvent('message.updated', { sessionID, info })
    sendEvent('message.part.updated', { sessionID, part: message.parts[0] })
    return message
  }
  busy.add(sessionID)
  sendEvent('session.status', { sessionID, status: { type: 'busy' } })
  const { info: question } = add('user', parts[0].text)
  const lines = await ask(messages, model)
  const { info, parts: answers } = add('assistant', '', { parentID: question.id })
  const [part] = answers
  for await (const line of lines) {
    const delta = line.startsWith('data: {') && JSON.parse(line.slice(6)).choices?.[0]?.delta?.content
    if (!delta) continue
    part.text += delta
    sendEvent('message.part.delta', { sessionID, messageID: info.id, partID: part.id, field: 'text', delta })
  }
  part.time = { end: Date.now() }
  info.time.completed = Date.now()
  sendEvent('message.part.updated', { sessionID, part })
  busy.delete(sessionID)
  sendEvent('session.idle', { sessionID })
}

const ROUTES = {
  'POST /session': () => {
    const id = newId('ses')
    sessions.set(id, [])
    return { id }
  },
  'PATCH /session/*': () => ({}),
  'GET /session/status': () => Object.fromEntries([...busy].map(id => [id, { type: 'busy' }])),
  'GET /session/*/message': id => sessions.get(id),
  'POST /session/*/prompt_async': (id, body) => void takeTurn(id, body),
}

const server = createServer(async (request, response) => {
  if (request.headers.authorization !== login) return response.writeHead(401).end()
  const { pathname, searchParams } = new URL(request.url, 'http://127.0.0.1')
  if (pathname === '/global/event') {
    listeners.add(response.writeHead(200, { 'content-type': 'text/event-stream' }))
    response.flushHeaders()
    return
  }
  const name = `${request.method} ${pathname}`
  const id = pathname.match(/ses_\d+/)?.[0] ?? '*'
  const route = ROUTES[name.replace(id, '*')]
  if (!route) return response.writeHead(404).end()
  const body = request.method === 'GET' ? null : await json(request)
  if (name === 'POST /session') {
    for (const { velmora } of await Promise.all(plugin.map(one => import(one)))) {
      await velmora({ directory: searchParams.get('directory') })
    }
  }
  response.end(JSON.stringify(route(id, body)))
})
server.listen(0, '127.0.0.1', () => {
  console.log(`opencode server listening on http://127.0.0.1:${server.address().port}`)
})
