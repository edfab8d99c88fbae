/**
 * What the outside program is told, keys among it, it looks for in its environment. Whoever runs a command could read that of any
 * other program of the same person, but only as it was when that one began: so it hears of all this right afterwards. Both
 * functions run inside the program, from their text alone.
 */

/** By which it runs a file of ours before anything of its own. */
export const FIRST = 'BUN_INSPECT_PRELOAD'

/** What it says once it has been told. */
export const TOLD = 'velmora: ok'

const listen = async (first: string, told: string) => {
  let given = ''
  for await (const piece of process.stdin.setEncoding('utf8')) given += piece
  // Programs that it starts may still have the variable.
  process.getBuiltinModule('node:fs').writeFileSync(process.env[first]!, '')
  delete process.env[first]
  Object.assign(process.env, JSON.parse(given))
  console.log(told)
}
export const LISTEN = `await (${listen})('${FIRST}', '${TOLD}')`

/** Before any tool runs: commands and tool servers get only those variables that are the environment's own. */
const hide = () => {
  const hidden = Object.create(Object.getPrototypeOf(process.env))
  for (const [name, value] of Object.entries(process.env)) {
    if (!/^(VELMORA|OPENCODE)_/.test(name)) continue
    Object.defineProperty(hidden, name, { value, writable: true })
    delete process.env[name]
  }
  Object.setPrototypeOf(process.env, hidden)
}
export const HIDE = `(${hide})()`
