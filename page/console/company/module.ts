import './dashboard'
import './invites'
import './people'
import './organisations'
import '../platform'
import '../system'

export { openAdminConsole } from './frame'
