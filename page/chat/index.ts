import { addAccountHooks } from '../account/lifecycle'
import './screen'
import { stopEverything } from './turn'

addAccountHooks({ name: 'chat', order: 40, end: stopEverything })
