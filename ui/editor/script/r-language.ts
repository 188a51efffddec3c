import type { languages } from 'monaco-editor/editor/editor.api'

export const R_GRAMMAR: languages.IMonarchLanguage = {
  unicode: true,
  defaultToken: '',
  name: /[\p{L}.][\p{L}\p{N}._]*/u,
  keywords: `if else for in while repeat function return break next TRUE FALSE NULL NA NA_integer_ NA_real_
    NA_character_ NA_complex_ Inf NaN`.split(/\s+/),
  tokenizer: {
    root: [
      [/#.*/, 'comment'],
      // A raw string ends at its closing bracket followed by the dashes and the quote it began with.
      [/[rR](["'])(-*)[([{]/, 'string', '@raw.$2$1'],
      [/["']/, 'string', '@string.$0'],
      [/`(?:[^`\\]|\\.)*`/, 'string.name'],
      [/0[xX][\da-fA-F]+L?|(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?[Li]?/, 'number'],
      [/@name(?=:::?)/, 'type'],
      [/@name(?=\s*\()/, { cases: { '@keywords': 'keyword', '@default': 'function' } }],
      [/@name/, { cases: { '@keywords': 'keyword', '@default': '' } }],
      [/\\(?=\()/, 'keyword'],
      [/%[^%\s]*%/, ''],
    ],
    string: [
      [/[^\\"']+|\\./, 'string'],
      [/./, { cases: { '$0==$S2': { token: 'string', next: '@pop' }, '@default': 'string' } }],
    ],
    raw: [
      [/[)\]}](-*["'])/, { cases: { '$1==$S2': { token: 'string', next: '@pop' }, '@default': 'string' } }],
      [/./, 'string'],
    ],
  },
}

const BRACKETS: languages.CharacterPair[] = [
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
]

export const R_CONFIGURATION: languages.LanguageConfiguration = {
  comments: { lineComment: '#' },
  brackets: BRACKETS,
  autoClosingPairs: [
    ...BRACKETS.map(([open, close]) => ({ open, close })),
    ...['"', "'", '`'].map((quote) => ({ open: quote, close: quote, notIn: ['string', 'comment'] })),
  ],
  wordPattern: /[\p{L}\p{N}._]+/gu,
}
