/** Where users reach the maker when nothing else works. */
export const supportAddress = 'support@zovira.example';
