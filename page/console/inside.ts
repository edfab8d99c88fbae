import './dashboard'
import './invites'
import './people'
import './organisations'
import '../console-platform'
import '../console-system'

export { openAdminConsole } from './frame'
