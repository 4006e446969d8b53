import './composing.ts';
import * as bootStep from './boot-step.ts';
import * as busy from './busy.ts';
import * as cardRefresh from './card-refresh.ts';
import * as dataChange from './data-change.ts';
import * as dragGuard from './drag-guard.ts';
import * as elementText from './element-text.ts';
import * as eventStream from './event-stream.ts';
import * as footer from './footer.ts';
import { expose } from './handlers.ts';
import * as headerAddresses from '#core/shared/header-addresses.ts';
import * as buttonGlyphs from './icons/button-glyphs.ts';
import * as glyph from './icons/glyph.ts';
import * as iconPicker from './icons/picker.ts';
import * as storedIcon from './icons/stored.ts';
import * as logoToShare from './logo-to-share.ts';
import * as questions from './questions.ts';
import * as shrinkImage from './shrink-image.ts';
import * as statusLine from './status-line.ts';
import * as toast from './toast.ts';

type Notices = typeof bootStep &
  typeof busy &
  typeof dataChange &
  typeof eventStream &
  typeof footer &
  typeof questions &
  typeof statusLine &
  typeof toast;
type Records = typeof cardRefresh & typeof dragGuard & typeof logoToShare & typeof shrinkImage;
type Writing = typeof buttonGlyphs & typeof elementText & typeof glyph & typeof headerAddresses & typeof iconPicker & typeof storedIcon;
declare module './handlers.ts' {
  interface Handlers extends Notices, Records, Writing {}
}

/** What the ground itself offers by name; a page test that uses any of it imports this file. */
const own = [
  bootStep,
  busy,
  dataChange,
  eventStream,
  footer,
  questions,
  statusLine,
  toast,
  cardRefresh,
  logoToShare,
  shrinkImage,
  dragGuard,
  buttonGlyphs,
  elementText,
  glyph,
  headerAddresses,
  iconPicker,
  storedIcon,
];
for (const handlers of own) expose(handlers);
