/** A file's text, as the test runner serves it. */
declare module '*?raw' {
  const text: string;
  export default text;
}
