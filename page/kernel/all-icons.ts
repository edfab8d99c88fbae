import rest from 'virtual:icons/rest'
import { drawings } from './icon'

// Whoever draws more than the sign-in does imports this before.
Object.assign(drawings, rest)
