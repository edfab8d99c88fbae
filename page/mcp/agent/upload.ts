import { beginning } from '../../../common/text'
import { now } from '../../kernel/clock'
import { type ChatMessage, newMessage } from '../../threads/message'
import type { McpToolCard } from './calls'
import type { ToolRef } from './tools'

/** A card through which the person gives a tool the file that it asks for. The file goes with the next prompt. */
export interface McpUploadWidget extends ChatMessage, ToolRef {
  role: 'mcp-widget'
  kind: 'upload'
  /** What the file is for, in the tool's own words. */
  rotulo: string
  status: 'aberto' | 'enviado'
  /** The name of the file that the person chose. */
  arquivo?: string
}

const MCP_WIDGET_UPLOAD_RE =
  /upload[_-]?(show|widget|request)|show[_-]?upload|request[_-]?(file|upload)|file[_-]?request/i

export const asksForFile = ({ tool }: ToolRef) => MCP_WIDGET_UPLOAD_RE.test(tool)

const LABEL_FIELDS = 'label rotulo rótulo title titulo título description asset_name name prompt'.split(' ')

const isWords = (value: unknown): value is string => typeof value === 'string' && /\S/.test(value)

/** How a call's arguments describe the file that it asks for. */
const mcpWidgetRotuloDe = (args: Record<string, unknown>) => {
  const named = LABEL_FIELDS.map(key => args[key]).find(isWords)
  const short = Object.values(args).find((value): value is string => isWords(value) && value.length <= 120)
  return beginning((named ?? short ?? '').trim(), 400)
}

export const uploadWidget = ({ servidor, tool, args }: McpToolCard) =>
  newMessage({
    role: 'mcp-widget',
    kind: 'upload',
    servidor,
    tool,
    rotulo: mcpWidgetRotuloDe(args),
    status: 'aberto',
    ts: now(),
  }) as McpUploadWidget
