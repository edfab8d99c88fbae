/** A room's code is also what lets people in. It stands in paths and addresses, so nothing else may pass for one. */
export const isRoomCode = (text: string) => /^[A-Z0-9]{4,8}$/.test(text)

/** People who may be in a room at a time. */
export const MOST_PARTICIPANTS = 6
