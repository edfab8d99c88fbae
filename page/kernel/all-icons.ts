import rest from 'virtual:icons/rest'
import { drawings } from './icon'

// Import this module before drawing icons that the sign-in doesn't use.
Object.assign(drawings, rest)
