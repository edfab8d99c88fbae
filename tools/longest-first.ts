import { basename } from 'node:path'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** The slowest journeys. Before the first run, Vitest can only sort files by their size. */
const LONGEST = ['account', 'access', 'rooms', 'desktop', 'onboarding', 'desktop-tools', 'concierge', 'sync']

const placeOf = ({ moduleId }: TestSpecification) => {
  const place = LONGEST.indexOf(basename(moduleId, '.test.ts'))
  return place < 0 ? LONGEST.length : place
}

/** Runs the slowest journeys first, so that none of them runs alone at the end. */
export class LongestFirst extends BaseSequencer {
  async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files)
    return sorted.sort((a, b) => placeOf(a) - placeOf(b))
  }
}
