// The rooms service: holds each published zone, serves it to its readers and keeps what they do for its owner.
import { movesWithAddress, type Cloud, type CloudService } from '../cloud.ts';
import { accountEndpoints } from './accounts.ts';
import { approvalEndpoints, forgetApprovals } from './approvals.ts';
import { askEndpoints } from './ask.ts';
import { consoleEndpoints } from './console.ts';
import { fileEndpoints } from './files.ts';
import { forgetEndpoints } from './forget.ts';
import { leaveColleagues, leaveFormerPages } from './former-colleagues.ts';
import { tellWaitingNews } from './news.ts';
import { ownerEndpoints } from './owner.ts';
import { pageEndpoints } from './pages.ts';
import { readerEndpoints } from './readers.ts';
import { hour, minute, previewKeyOf } from './room.ts';
import { signInEndpoints } from './sign-in.ts';
import { subscriptionEndpoints } from './subscriptions.ts';
import { tables } from './tables.ts';

function forgetOld(cloud: Cloud): void {
  const dayAgo = cloud.now() - 24 * hour;
  cloud.db.prepare('DELETE FROM room_visits WHERE seenMs < ?').run(dayAgo);
  cloud.db.prepare('DELETE FROM room_sent_codes WHERE issuedAt < ?').run(dayAgo);
  forgetApprovals(cloud);
  cloud.db.prepare('DELETE FROM room_counters WHERE untilMs < ?').run(cloud.now());
}

export const rooms: CloudService = {
  tables,
  readdress: [
    ...['rooms', 'room_parts', 'room_names', 'room_consoles'].map((table) => movesWithAddress(table)),
    movesWithAddress('room_files', 'holder'),
    // A teammate who may see what readers do there.
    movesWithAddress('room_grants', 'email'),
    // The manager for whom colleagues publish a page together.
    movesWithAddress('room_parts', 'reader'),
  ],
  leftOrganization: leaveColleagues,
  endpoints: [
    ownerEndpoints,
    forgetEndpoints,
    readerEndpoints,
    signInEndpoints,
    accountEndpoints,
    approvalEndpoints,
    askEndpoints,
    subscriptionEndpoints,
    fileEndpoints,
    pageEndpoints,
    consoleEndpoints,
  ].flat(),
  start(cloud) {
    // A backup must hold the secret by which pages are known again.
    previewKeyOf(cloud, '');
    leaveFormerPages(cloud);
    cloud.every('what the rooms no longer need', hour, () => forgetOld(cloud));
    cloud.every('changes of which subscribers were not told yet', minute, () => tellWaitingNews(cloud));
  },
};
