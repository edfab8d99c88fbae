import { onAccount } from '../account/lifetime'
import './screen'
import { stopEverything } from './turn'

onAccount({ name: 'chat', order: 40, end: stopEverything })
