/** The agent's questions as stored chats hold them, and the user's answers to them. */
import { cutText } from '../../core/cut-text.ts';
import { asRecord, isRecord, readList, readText, readTrimmedText } from '../../core/outside-values.ts';
import type {
  AskQuestionItem,
  Chat,
  PlanQuestion,
  PlanQuestionOption,
  QuestionAnswerSummary,
  QuestionDraft,
} from '../../core/records.ts';

/** Stands for the free text among the labels of a draft. */
export const OTHER_OPTION_KEY = '__other__';

const MAX_QUESTIONS = 4;
const MAX_HEADER_LENGTH = 12;
/**
 * Needs the note at the very end, apart from white space. The s flag lets a note run over several
 * lines.
 */
const TRAILING_NOTE = /\[Note:(.+?)\]\s*$/s;

/** The maps go by a question's text, which may be anything, "__proto__" too. */
export interface WizardState {
  itemId: string;
  questions: PlanQuestion[];
  toolUseId: string;
  sessionId: string;
  currentIndex: number;
  answers: Map<string, string>;
  answerSummary: Map<string, QuestionAnswerSummary>;
  drafts: Map<string, QuestionDraft>;
}

/**
 * Drops blank entries but leaves the others untrimmed, so that they still equal the option labels
 * or keys they were stored as.
 */
function readTexts(value: unknown): string[] {
  return readList(value).map(readText).filter(readTrimmedText);
}

/**
 * Takes own entries only. A question called "constructor" thus finds nothing, where a lookup on
 * the plain object would find an inherited member.
 */
function readMap<Value>(record: Record<string, Value> | undefined): Map<string, Value> {
  return new Map(isRecord(record) ? Object.entries(record) : []);
}

/**
 * An option without a usable label is dropped, as the label is both what the user sees and the
 * value that is saved.
 */
function readOptions(value: unknown): PlanQuestionOption[] {
  return readList(value)
    .map(asRecord)
    .map(({ label, description }) => ({
      label: readTrimmedText(label),
      description: readTrimmedText(description),
    }))
    .filter(({ label }) => label);
}

export function normalizeQuestions(list: unknown): PlanQuestion[] {
  return readList(list)
    .slice(0, MAX_QUESTIONS)
    .map(asRecord)
    .map((entry) => {
      // The header is trimmed first and cut afterwards, so "  Spawn point rules " becomes "Spawn
      // point " with the space at its end. A blank header becomes "Question", and a blank question
      // takes over the header.
      const header = cutText(readTrimmedText(entry.header), MAX_HEADER_LENGTH) || 'Question';
      return {
        header,
        question: readTrimmedText(entry.question) || header,
        options: readOptions(entry.options),
        multiSelect: Boolean(entry.multiSelect),
      };
    });
}

export function hasOption({ options }: PlanQuestion, value: string): boolean {
  return options.some(({ label }) => label === value);
}

export function getQuestionAnswerSummary(
  item: AskQuestionItem,
  question: PlanQuestion,
): QuestionAnswerSummary {
  // The stored summary wins because it keeps values apart. Only without one is the answer text
  // taken to pieces below.
  const stored = readMap(item.answerSummary).get(question.question);
  if (isRecord(stored)) {
    const { selectedOptions, otherText, note } = stored;
    return {
      selectedOptions: readTexts(selectedOptions),
      otherText: readText(otherText),
      note: readText(note),
    };
  }
  const answer = String(readMap(item.answers).get(question.question) || '');
  const note = TRAILING_NOTE.exec(answer);
  // For "A, B [Note: soon ] " the base is "A, B" and the note is "soon". With several choices
  // allowed, the base then splits into "A" and "B".
  const base = note ? answer.slice(0, note.index).trim() : answer;
  // With a single choice a comma belongs to the answer: "A, B" stays one value and, matching no
  // option, counts as free text.
  const values = question.multiSelect ? base.split(',').map((part) => part.trim()) : [base];
  const selectedOptions = values.filter(Boolean);
  return {
    selectedOptions,
    otherText: selectedOptions.find((value) => !hasOption(question, value)) ?? '',
    note: note?.[1]?.trim() ?? '',
  };
}

export function buildWizardStateFromPendingItem(chat: Chat, item: AskQuestionItem): WizardState {
  const questions = normalizeQuestions(item.questions);
  // Anything but a finite number opens the first question, the string "1" included. A fraction
  // loses its decimals, so 1.5 gives 1.
  const index = Number.isFinite(item.currentIndex) ? Math.trunc(item.currentIndex ?? 0) : 0;
  const stored = readMap(item.draft);
  const drafts = questions.map(({ question }): [string, QuestionDraft] => {
    const { selected, other } = asRecord(stored.get(question));
    return [question, { selected: readTexts(selected), other: readText(other) }];
  });
  // The index is held between 0 and the last question. Math.max is applied last, so an empty list
  // gives 0 and not -1.
  return {
    itemId: item.id,
    questions,
    toolUseId: readText(item.toolUseId),
    sessionId: chat.id,
    currentIndex: Math.max(0, Math.min(index, questions.length - 1)),
    answers: readMap(item.answers),
    answerSummary: readMap(item.answerSummary),
    drafts: new Map(drafts),
  };
}

/**
 * A missing draft is created and stored at once. Callers edit the returned object in place, and
 * those edits would be lost if it were not in the map.
 */
export function getDraft({ drafts }: WizardState, { question }: PlanQuestion): QuestionDraft {
  const draft = drafts.get(question) ?? { selected: [], other: '' };
  drafts.set(question, draft);
  return draft;
}

/** Values keep the order in which they were chosen. */
export function choose(draft: QuestionDraft, value: string, multiSelect: boolean): void {
  // Both branches for several choices put a new array in place of the old one. Choosing a single
  // value again keeps it chosen, while with several a second click removes it.
  if (!multiSelect) draft.selected = [value];
  else if (draft.selected.includes(value)) draft.selected = draft.selected.filter((one) => one !== value);
  else draft.selected = [...draft.selected, value];
}

export function isAnswerable({ selected, other }: QuestionDraft): boolean {
  // Once the free text option is chosen it must be filled in, even if other options are chosen
  // too.
  return selected.includes(OTHER_OPTION_KEY) ? other.trim() !== '' : selected.length > 0;
}

/**
 * The key of the free text option is replaced by the trimmed text, so it never reaches an answer.
 * Selecting "A" and that option with " mine " saves "A, mine" if several are allowed.
 */
export function saveWizardAnswer(state: WizardState, question: PlanQuestion, draft: QuestionDraft): void {
  const otherText = draft.selected.includes(OTHER_OPTION_KEY) ? draft.other.trim() : '';
  const values = draft.selected
    .map((value) => (value === OTHER_OPTION_KEY ? otherText : value))
    .filter(Boolean);
  // Blank values are already filtered out, so a single choice with nothing usable is saved as an
  // empty string.
  state.answers.set(question.question, question.multiSelect ? values.join(', ') : (values[0] ?? ''));
  state.answerSummary.set(question.question, { selectedOptions: values, otherText, note: '' });
}
