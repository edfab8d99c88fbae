import { now } from '../kernel/clock'
import { cachedPerLocale, fmtDateTime, t } from '../kernel/language'

const formatters = cachedPerLocale(locale => ({
  clock: new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit' }),
  day: new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'short' }),
  date: new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'short', year: 'numeric' }),
  near: new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }),
}))

/** A time as people say it: "hoje, 07:53", "ontem, 22:29", "28 de dez.", and with the year if it isn't this one. */
export const shortTime = (time: number): string => {
  if (Number.isNaN(time)) return ''
  const { clock, day, date, near } = formatters()
  const [then, today] = [new Date(time), new Date(now())]
  const days = Math.round((new Date(today).setHours(0, 0, 0, 0) - new Date(then).setHours(0, 0, 0, 0)) / 86_400_000)
  if (days === 0 || days === 1) return `${near.format(-days, 'day')}, ${clock.format(then)}`
  return (then.getFullYear() === today.getFullYear() ? day : date).format(then)
}

/** A time to the second, for the tooltip. */
export const wholeTime = (time: number) => `${t('Atualizado:')} ${fmtDateTime(time)}`
