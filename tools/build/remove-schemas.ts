import { parseAst } from 'rolldown/parseAst'
import type { Plugin } from 'vite'

/**
 * Keeps the schemas in `common/` out of the page, which needs only the paths of routes: a hundred schemas and valibot would load
 * before the sign-in. All other calls that run when a file loads are marked as free of side effects, so that unused ones are
 * dropped.
 */
export const removeSchemas = (): Plugin => ({
  name: 'contract',
  apply: 'build',
  enforce: 'pre',
  transform: {
    filter: { id: /\/common\/.+\.ts$/, code: ['valibot', 'route('] },
    handler(code) {
      const changes: { start: number; end: number; text: string }[] = []
      // biome-ignore lint/suspicious/noExplicitAny: a syntax tree of any shape
      const walk = (node: any, isLater: boolean) => {
        if (!node || typeof node !== 'object') return
        if (node.type === 'CallExpression' && node.callee.name === 'route') {
          for (const body of node.arguments.slice(1)) changes.push({ ...body, text: 'undefined' })
          return
        }
        if (node.type === 'CallExpression' && !isLater)
          changes.push({ start: node.start, end: node.start, text: '/*@__PURE__*/ ' })
        for (const part of Object.values(node)) walk(part, isLater || /Function/.test(node.type))
      }
      walk(parseAst(code, { lang: 'ts' }), false)
      changes.sort((a, b) => b.start - a.start)
      for (const { start, end, text } of changes) code = code.slice(0, start) + text + code.slice(end)
      return { code, map: null }
    },
  },
})
