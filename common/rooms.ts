/** A room's code is also its password. It becomes part of paths and URLs, so nothing else may pass for one. */
export const isRoomCode = (text: string) => /^[A-Z0-9]{4,8}$/.test(text)

/** Finds the code in what somebody typed or pasted: spaces and dashes don't count, and a room's link contains it too. */
export const roomCodeIn = (input: string) =>
  (/[?&](?:coop|room)=([^&#\s]*)/i.exec(input)?.[1] ?? input).replace(/[\s-]/g, '').toUpperCase()

/** What is deleted with a room. `removed` stays: people whom the host removed can't join the next room under its code. */
export const ROOM_PARTS = ['meta', 'participants', 'turn', 'chat', 'typing', 'messages', 'estruturas', 'code']

export const MAX_PARTICIPANTS = 6
