import { expose } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { joinDock } from './dock.ts';
import { takePastedFiles } from './files.ts';
import * as handlers from './handlers.ts';
import { cardBody } from './thread.ts';
import './texts.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

registerSection({
  type: 'texts',
  label: 'Texts',
  desc: 'Your text conversation with them, through Messages on this Mac',
  category: 'people',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 5 },
  fits: ['contact'],
  renderEntity: ({ id }) => cardBody(id),
  afterRender: ({ id }) => void handlers._smsLoad(id),
});

document.addEventListener('paste', takePastedFiles);
joinDock();
