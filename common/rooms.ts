/** A room's code is also what lets people in. It stands in paths and addresses, so nothing else may pass for one. */
export const isRoomCode = (text: string) => /^[A-Z0-9]{4,8}$/.test(text)

/** The code in what somebody typed or pasted: blanks and dashes don't count, and a room's link has it too. */
export const roomCodeIn = (given: string) =>
  (/[?&](?:coop|room)=([^&#\s]*)/i.exec(given)?.[1] ?? given).replace(/[\s-]/g, '').toUpperCase()

/** What goes with a room. Whom its host has taken out of it stays out of the next one under its code. */
export const ROOM_PARTS = ['meta', 'participants', 'turn', 'chat', 'typing', 'messages', 'estruturas', 'code']

/** People who may be in a room at a time. */
export const MOST_PARTICIPANTS = 6
