import * as v from 'valibot'
import { Refusal } from '../../api/refusal'
import { blocksOf, type Span } from '../markdown'
import {
  type Credentials,
  Id,
  listOf,
  listsOfBoard,
  MAX_BOARDS,
  mapInBatches,
  personSchema,
  splitId,
  Text,
  type Tool,
} from '../tool'

const User = personSchema('accountId', 'displayName', 'emailAddress')

/** The address of a site, for which people type a whole address, the host, or just its first part. */
const siteOf = ({ domain }: Credentials) => {
  const name = /^(?:https:\/\/)?([a-z\d][a-z\d-]{0,62})(?:\.atlassian\.net)?(?:\/.*)?$/i.exec(domain)?.[1]
  if (!name) throw new Refusal(400, 'O domínio do Jira tem a forma empresa.atlassian.net.')
  return `https://${name.toLowerCase()}.atlassian.net`
}

const MARKS = { strong: 'strong', code: 'code' }
const inline = (spans: Span[]) =>
  spans.map(({ text, look, link }) => ({
    type: 'text',
    text,
    ...(link && { marks: [{ type: 'link', attrs: { href: link } }] }),
    ...(look && { marks: [{ type: MARKS[look] }] }),
  }))

/** Converts a description to the document format that Jira wants. */
const documentOf = (markdown: string) => ({
  type: 'doc',
  version: 1,
  content: blocksOf(markdown).map(block => {
    if (block.kind === 'code') {
      return { type: 'codeBlock', content: block.text ? [{ type: 'text', text: block.text }] : [] }
    }
    if (block.kind === 'list') {
      const content = block.items.map(item => ({
        type: 'listItem',
        content: [{ type: 'paragraph', content: inline(item) }],
      }))
      return block.ordered
        ? { type: 'orderedList', attrs: { order: block.start }, content }
        : { type: 'bulletList', content }
    }
    return block.kind === 'heading'
      ? { type: 'heading', attrs: { level: block.level }, content: inline(block.spans) }
      : { type: 'paragraph', content: inline(block.spans) }
  }),
})

/** Its boards are projects, and their lists are types of issues, since a new issue always begins in the first state. */
export const jira: Tool = {
  name: 'Jira',
  base: credentials => `${siteOf(credentials)}/rest/api/3`,
  headers: ({ email, token }) => ({
    Authorization: `Basic ${Buffer.from(`${email}:${token}`).toString('base64')}`,
  }),
  // With a bad token, Jira may answer as if the site were empty, and only this header tells.
  statusOf: ({ status, headers }) =>
    /AUTHENTICATED_FAILED/.test(String(headers['x-seraph-loginreason'])) ? 401 : status,
  me: ask => ask('/myself', User),
  async boards(ask) {
    const schema = v.object({ values: listOf(v.object({ id: Id, key: v.string(), name: Text })) })
    const query = { startAt: 0, maxResults: MAX_BOARDS, orderBy: '-lastIssueUpdatedTime' }
    const { values } = await ask('/project/search', schema, { query })
    return mapInBatches(values, async ({ id, key, name }) => {
      const types = v.object({ issueTypes: listOf(v.object({ id: Id, name: Text, subtask: v.nullish(v.boolean()) })) })
      const { issueTypes } = await ask(`/issue/createmeta/${id}/issuetypes`, types)
      const lists = issueTypes.filter(({ subtask }) => !subtask)
      return { id: key, name, lists: listsOfBoard(id, lists) }
    })
  },
  members: (ask, boardId) =>
    ask('/user/assignable/search', listOf(User), { query: { project: boardId, maxResults: 1000 } }),
  async create(ask, { listId, title, desc, memberIds: [member], due }, credentials) {
    const [project, issuetype] = splitId(listId)
    const fields = {
      project: { id: project },
      issuetype: { id: issuetype },
      summary: title,
      ...(desc.trim() && { description: documentOf(desc) }),
      ...(member && { assignee: { id: member } }),
      duedate: due,
    }
    const { key } = await ask('/issue', v.object({ key: v.string() }), { body: { fields }, isCreation: true })
    return `${siteOf(credentials)}/browse/${key}`
  },
}
