import highlighter from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import diff from 'highlight.js/lib/languages/diff';
import ini from 'highlight.js/lib/languages/ini';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import lua from 'highlight.js/lib/languages/lua';
import markdown from 'highlight.js/lib/languages/markdown';
import python from 'highlight.js/lib/languages/python';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import { asSafeMarkup, type SafeMarkup } from '../core/markup.ts';

/** What people and agents write around a Roblox game. Each brings its own aliases (`sh`, `toml`, `html`, …). */
const LANGUAGES = {
  bash,
  diff,
  ini,
  javascript,
  json,
  lua,
  markdown,
  python,
  typescript,
  xml,
  yaml,
};

for (const [name, language] of Object.entries(LANGUAGES)) highlighter.registerLanguage(name, language);
highlighter.registerAliases('luau', { languageName: 'lua' });

/** The escaped code with its colours as `hljs-` spans; null for an unknown language. Throws when the highlighter fails. */
export function highlightCode(code: string, language: string): SafeMarkup | null {
  if (!highlighter.getLanguage(language)) return null;
  const { value, errorRaised } = highlighter.highlight(code, { language, ignoreIllegals: true });
  if (errorRaised) throw errorRaised;
  return asSafeMarkup(value);
}
