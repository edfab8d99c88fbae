import { isRecord } from '../../../common/record'

const BY_TYPE: Record<string, unknown> = { number: 1, integer: 1, boolean: true, array: [], object: {} }

/** An example value for an argument. The schema comes from the server, so only short and plain values of it are used. */
const valueFor = (property: unknown) => {
  if (!isRecord(property)) return '…'
  const { type, default: defaultValue, enum: allowed, examples } = property
  const candidates = [
    defaultValue,
    ...(Array.isArray(allowed) ? allowed : []),
    ...(Array.isArray(examples) ? examples : []),
  ]
  const example = candidates.find(
    value => ['string', 'number', 'boolean'].includes(typeof value) && String(value).length < 80,
  )
  return example ?? BY_TYPE[String(Array.isArray(type) ? type[0] : type)] ?? '…'
}

/** Example arguments for a tool, as JSON: the required ones, or else the first few. */
export const exampleFor = (schema: Record<string, unknown> | null) => {
  const properties = isRecord(schema?.properties) ? schema.properties : null
  if (!properties) return schema ? '{}' : '{"caminho": "C:\\\\Projetos"}'
  const { required } = schema!
  const names = Object.keys(properties).filter(name => name.length <= 60)
  const needed = names.filter(name => Array.isArray(required) && required.includes(name))
  const values = (needed.length ? needed : names).slice(0, 5).map(name => [name, valueFor(properties[name])])
  return JSON.stringify(Object.fromEntries(values), null, 2)
}
