// What the controls of the open page call by name.
export * from './builder/deeds.ts';
export { _wsPhoto, _wsPhotos } from './builder/photos.ts';
export {
  _wsWizClose,
  _wsWzAddr,
  _wsWzChoice,
  _wsWzCreate,
  _wsWzDomain,
  _wsWzForms,
  _wsWzGo,
  _wsWzKey,
  _wsWzKind,
  _wsWzNew,
  _wsWzProject,
  _wsWzSet,
  _wsWzSettings,
  _wsWzSiteName,
  _wsWzStep,
  _wsWzTest,
} from './launch/deeds.ts';
