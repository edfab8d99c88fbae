import { parseAst } from 'rolldown/parseAst'
import type { Plugin } from 'vite'

/**
 * Keeps the schemas of `common/` out of the page, which asks by a route's path alone: those of a hundred routes, and the
 * library that they stand on, would load before the sign-in. A route loses its schema, and what only schemas use is then
 * marked as free of effects, so that it falls away.
 */
export const contract = (): Plugin => ({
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
