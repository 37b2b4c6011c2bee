declare const safe: unique symbol;

/**
 * Markup in which every outside text is escaped or sanitised. Only this kind of text becomes elements
 * (`fromMarkup` in ui/dom.ts), so a forgotten escape is a type error.
 */
export type SafeMarkup = string & { readonly [safe]: true };

const REFERENCES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Declares a text safe. For `markup`, `escapeHtml` and the sanitiser; everyone else goes through them. */
export function asSafeMarkup(text: string): SafeMarkup {
  return text as SafeMarkup;
}

/** Safe in element text and in double-quoted attribute values. */
export function escapeHtml(value: unknown): SafeMarkup {
  const text = value === null || value === undefined ? '' : String(value);
  return asSafeMarkup(text.replace(/[&<>"']/g, (character) => REFERENCES[character] ?? character));
}

/** Template tag: markup`<b>${escapeHtml(name)}</b>`. */
export function markup(fixed: TemplateStringsArray, ...values: readonly SafeMarkup[]): SafeMarkup {
  return asSafeMarkup(String.raw({ raw: fixed }, ...values));
}
