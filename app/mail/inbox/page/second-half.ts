import './index.ts';
import { expose } from '#core/page/handlers.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import './conversation/conversation.css';
import './rail/rail.css';
import './reader/reader.css';
import './reply/reply.css';
import './actions/row-menu.ts';
import * as handlers from './handlers.ts';
import './lists/follow.ts';
import './lists/lists.css';
import './look/look.css';
import './qa/qa.css';
import './replies/replies.css';
import './to-file/to-file.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

// Added here, it stands after the card of the primary mailbox.
settingsCard({ tab: 'integrations', sub: 'email', label: 'Additional inboxes', icon: 'inbox', open: handlers._extraInboxOpen });
