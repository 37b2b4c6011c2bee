/** The parts of the Bash parser's package that `parser.ts` calls. Its results are read by `go-values.ts`. */
declare module 'mvdan-sh' {
  interface Parser {
    Parse(source: string, name: string): unknown;
  }
  interface Syntax {
    readonly LangBash: unknown;
    NewParser(...options: unknown[]): Parser;
    Variant(language: unknown): unknown;
  }
  const parserPackage: { readonly syntax: Syntax };
  export default parserPackage;
}

interface ErrorConstructor {
  /** V8's own setting. */
  stackTraceLimit?: number;
}
