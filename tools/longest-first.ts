import { basename } from 'node:path'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** The journeys that take longest. A machine that has run none yet only knows how large their files are. */
const LONGEST = ['account', 'access', 'rooms', 'desktop', 'onboarding', 'desktop-tools', 'concierge', 'sync']

const placeOf = ({ moduleId }: TestSpecification) => {
  const place = LONGEST.indexOf(basename(moduleId, '.test.ts'))
  return place < 0 ? LONGEST.length : place
}

/** Begins with the longest journeys, so that at the end nobody waits for one of them alone. */
export class LongestFirst extends BaseSequencer {
  async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files)
    return sorted.sort((a, b) => placeOf(a) - placeOf(b))
  }
}
