import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _docAction: 1,
  _docsAdd: 1,
  _zvDocFile: 1,
  _zvFileKey: 1,
  _zvFilesDelete: 1,
  _zvTlDocCtx: 1,
  _mailFileOpen: 1,
  _zvTlDocOpen: 1,
  _roomDocChoose: 1,
  _roomDocChosen: 1,
  _zvDocPaneClose: 1,
  _zvDocPaneEl: 1,
  _zvSheetEditSave: 1,
  _zvSheetTyped: 1,
  _zvDocEditOpen: 1,
  _zvDocEditSave: 1,
  _mailFileShow: 1,
  _zvDocOpenViewer: 1,
});
