import './system.css'
import { html } from '../../kernel/markup'
import { consoleTabs, platformParts } from '../company/tabs'
import { apisView, enterApis } from './apis'
import { connectionsView, enterConnections } from './connections'
import { instructionsView } from './instructions'
import { enterInstructions } from './instructions-form'
import './search'

platformParts.add({ name: 'ia', label: 'IA & APIs', icon: 'cpu', order: 10, enter: enterApis, view: apisView })

platformParts.add({
  name: 'instr',
  label: 'Instruções & apps',
  icon: 'message-circle-more',
  order: 20,
  enter: () => Promise.all([enterInstructions(), enterConnections()]),
  view: () => html`${instructionsView()} ${connectionsView()}`,
})

consoleTabs.add({
  name: 'sistema',
  label: 'Sistema',
  icon: 'sliders-horizontal',
  order: 80,
  when: role => role !== 'superadmin',
  enter: () => Promise.all([enterApis(), enterInstructions(), enterConnections()]),
  view: () => html`${apisView()} ${instructionsView()} ${connectionsView()}`,
})
