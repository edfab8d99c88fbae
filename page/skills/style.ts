import { RATED_CHARS } from '../../common/side-jobs'
import { runSideJob } from '../chat/client'
import { requestFor } from '../chat/request'
import { now } from '../kernel/clock'
import { state } from '../kernel/state'
import { needsKind } from '../threads/kind'
import { isVault, type Thread } from '../threads/thread'
import { accountValue } from './account-value'
import { STYLE_PRESETS } from './tones'

/** A rated reply: its stars, its beginning, and when it was rated, in ms. */
interface Sample {
  r: number
  t: string
  ts: number
}

declare module '../kernel/state' {
  interface State {
    /** How models speak to this person: in the tone that they chose, and as their ratings have taught. */
    styleProfile: ReturnType<typeof read>
  }
}

const STYLE_MAX_SAMPLES = 40
const STYLE_REGEN_EVERY = 3
export const STYLE_MIN_SAMPLES = 3

/** `last` is the time of the latest rating behind what was `learnt`. If that rating is gone by then, the result is dropped. */
type Change = { rated: Sample } | { learnt: string; last: number } | { tone: string } | { forgotten: true }

const numberOf = (value: unknown) => Math.max(0, Number(value) || 0)
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

const read = (stored: unknown) => {
  const { samples, directive, count, sinceRegen, tone } = (stored ?? {}) as Record<string, unknown>
  return {
    /** The latest ratings, the oldest first. */
    samples: (Array.isArray(samples) ? samples.filter(one => typeof one?.t === 'string') : []) as Sample[],
    /** What was learnt, as an instruction for the model. */
    directive: textOf(directive),
    /** The number of ratings since the profile began. */
    count: numberOf(count),
    /** The number of ratings since something was last learnt. */
    sinceRegen: numberOf(sinceRegen),
    /** The id of the chosen tone; empty for the usual one. */
    tone: textOf(tone),
  }
}

const change = accountValue<'styleProfile', Change>('styleProfile', {
  path: 'styleProfile',
  key: 'velmora-style-profile',
  read,
  apply(profile, change) {
    if ('tone' in change) return { ...profile, tone: change.tone }
    if ('forgotten' in change) return { ...read(null), tone: profile.tone }
    const { samples, count, sinceRegen } = profile
    if ('learnt' in change) {
      const isStillThere = samples.some(({ ts }) => ts === change.last)
      return isStillThere ? { ...profile, directive: change.learnt, sinceRegen: 0 } : profile
    }
    if (samples.some(({ ts }) => ts === change.rated.ts)) return profile
    return {
      ...profile,
      samples: [...samples, change.rated].slice(-STYLE_MAX_SAMPLES),
      count: count + 1,
      sinceRegen: sinceRegen + 1,
    }
  },
})

export const setStyleTone = (id: string) => {
  if (STYLE_PRESETS.some(tone => tone.id === id)) change({ tone: id })
}

/** Deletes everything that was learnt. The chosen tone stays. */
export const forgetStyle = () => change({ forgotten: true })

/** The ratings from which a model learns the style; null if none of them is clearly good or bad. */
export const ratingsToLearnFrom = (samples: Sample[]) => {
  const good = samples.filter(({ r }) => r >= 4).slice(-8)
  const bad = samples.filter(({ r }) => r <= 2).slice(-8)
  const fair = samples.filter(({ r }) => r === 3).slice(-4)
  if (!good.length && !bad.length) return null
  return [...good, ...bad, ...fair].map(({ r, t }) => ({ stars: r, reply: t.slice(0, RATED_CHARS) }))
}

const styleRegenerateDirective = async () => {
  const { currentUser: user, styleProfile } = state
  const { samples } = styleProfile
  const rated = ratingsToLearnFrom(samples)
  if (!rated) return
  // Without a thread, since the style is for all of them: a thread's own instruction would interfere.
  const learnt = await runSideJob({ job: 'style', rated }, requestFor(null))
  if (learnt && state.currentUser === user) change({ learnt, last: samples.at(-1)!.ts })
}

/** Learns from the rating of a reply, but not in a Vault thread, nor in one whose kind hasn't been chosen yet. */
export const styleRegisterRating = (rating: number, aiText: string, thread: Thread) => {
  const t = aiText
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 600)
  if (!(rating >= 1 && rating <= 5) || !t || isVault(thread) || needsKind(thread)) return
  change({ rated: { r: Math.round(rating), t, ts: now() } })
  const { samples, sinceRegen } = state.styleProfile
  if (sinceRegen < STYLE_REGEN_EVERY || samples.length < STYLE_MIN_SAMPLES) return
  // The next rating tries again.
  styleRegenerateDirective().catch(error => console.warn('[Velmora] Estilo não aprendido:', error))
}

/** The part of every request about tone and style, with a blank line before it; empty if nothing is known. */
export const getStyleDirectiveBlock = (): string => {
  const { tone, directive } = state.styleProfile
  const chosen = STYLE_PRESETS.find(({ id }) => id === tone)
  const parts = [
    chosen?.prompt && `=== Estilo de fala escolhido pela pessoa: ${chosen.label} ===\n${chosen.prompt}`,
    directive.trim() &&
      `=== Preferências de estilo desta pessoa (aprendidas com o uso) ===\n${directive.trim()}\n(Se algo conflitar com o estilo escolhido acima, o estilo escolhido vence.)`,
  ].filter(Boolean)
  if (!parts.length) return ''
  return `\n\n${parts.join('\n\n')}\n(Aplique naturalmente, sem comentar que está seguindo preferências.)`
}
