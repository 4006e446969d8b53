declare module 'virtual:second-half-names' {
  const names: string[];
  export default names;
}
