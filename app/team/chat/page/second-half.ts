import { expose, later, loader, wrap, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import * as state from './state.ts';

const chats: Loader<typeof import('./chat-page.ts')> = loader(() => import('./chat-page.ts'));
const ofChats = [
  'loadChatPage',
  '_chatSyncStart',
  '_chatReloadLeft',
  '_chatRow',
  '_chatPartnerLabel',
  '_chatRemoveBtn',
  '_chatOpenRoom',
  '_chatRemove',
  '_chatNewKey',
  '_chatNewChat',
  '_chatAccept',
  '_chatEmojiBar',
  '_chatEmojiPick',
  '_chatImportShared',
  '_chatOpenShared',
  '_chatPrefsGet',
  '_chatPrefsOpen',
  '_chatPrefsApply',
  '_chatPrefsSet',
  '_chatPrefsRender',
] as const;
const adding: Loader<typeof import('./add-people.ts')> = loader(() => import('./add-people.ts'));
const ofAdding = ['_chatAddPeople', '_chatAddTicked', '_chatDoAddPeople'] as const;
const rooms: Loader<typeof import('./sales-rooms.ts')> = loader(() => import('./sales-rooms.ts'));
const ofRooms = [
  'loadWarRoomPage',
  '_warRoomGoToPage',
  '_warRoomOpenInPane',
  '_warRoomTab',
  '_warRoomCreateGo',
  '_wrCreateOpen',
  '_wrPageOpen',
  '_wrPageRefreshBoard',
  '_wrPointsChart',
  '_wrGoalsSection',
  '_wrRevenueChart',
  '_wrRewardsSection',
  '_wrAvatarHtml',
  '_wrSettingsOpen',
  '_wrGoalsSave',
  '_wrTravelToggleClick',
] as const;

type Own = Pick<typeof state, '_chatLeftState' | '_chatPageActiveRoom' | '_wrPageActive' | '_wrPageData'> &
  LaterOf<typeof chats, (typeof ofChats)[number]> &
  LaterOf<typeof adding, (typeof ofAdding)[number]> &
  LaterOf<typeof rooms, (typeof ofRooms)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(state);
expose({ ...later(chats, ofChats), ...later(adding, ofAdding), ...later(rooms, ofRooms) });

wrap('_zvDataApply', 'sales rooms', (before) => (changed) => {
  before(changed);
  if (shownPanel() === 'warroom' && touches(changed, ['shared_room'])) void rooms().then(({ followBoard }) => followBoard());
});
// A new photo of the user goes onto the board as well.
wrap('_navDrawMe', 'sales rooms', (before) => () => {
  if (shownPanel() === 'warroom' && state._wrPageActive) void rooms.loaded?._wrPageRefreshBoard(state._wrPageActive);
  return before();
});
