import rest from 'virtual:icons/rest'
import { known } from './icon'
import { iconeLucide } from './icon-names'

// Whoever draws more than the sign-in does imports this before.
Object.assign(known.drawings, rest)
known.nameOf = iconeLucide
