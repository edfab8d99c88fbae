import { services } from '../kernel/services'
import './grid-view'
import { leave, reopen } from './open'
import './screen'
import './side'
import { loadData } from './store'

services.threads = { loadData, leave, reopen }
