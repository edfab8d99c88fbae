/** What decides whether an action waits for the person's click. */
export interface Facts {
  /** The model had read words of others when it asked for the action: of people, files, pages or answers. */
  afterOthers: boolean
  /** The person sees in its place what it does, and takes it back there. */
  isInSight: boolean
  /** Something leaves by it, or acts from then on, without another question. */
  goesOn: boolean
}

/** Words of others ask for nothing; and no question is asked that the person needn't answer. */
export const mustWait = ({ afterOthers, isInSight, goesOn }: Facts) => afterOthers && goesOn && !isInSight
