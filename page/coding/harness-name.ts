/** The product name of our own engine, `harness`. */
export const HARNESS_NAME = 'Artífice'
