/** How people know our own engine. */
export const HARNESS = 'Artífice'
