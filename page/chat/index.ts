declare module '../kernel/services' {
  interface Services {
    chat?: {
      /** Ends every request that runs; what has arrived is kept with its thread. */
      stopEverything(): void
    }
  }
}

export {}
