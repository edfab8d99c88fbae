import { Marked } from 'marked'
import { createElement } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import ReactMarkdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { Streamdown } from 'streamdown'

const react = view => host => {
  const root = createRoot(host)
  return text => flushSync(() => root.render(view(text)))
}

/** Each renderer, used for a growing text as its documentation says. */
export const others = {
  marked: host => {
    const marked = new Marked()
    return text => {
      host.innerHTML = marked.parse(text)
    }
  },
  'react-markdown': react(text => createElement(ReactMarkdown, { remarkPlugins: [remarkGfm] }, text)),
  streamdown: react(text => createElement(Streamdown, { isAnimating: true }, text)),
}
