/** The small functions that most features share, gathered from their modules. */
export { escapeHtml } from '../core/markup.ts';
export { getScriptIcon, inferScriptTypeFromPath } from '../core/script-kinds.ts';
export { formatDuration, isTempPath, toPastTense, truncateMiddle } from '../core/text.ts';
export { autoResizeTextarea } from './auto-resize.ts';
export {
  getChatMessagesScroller,
  isChatScrollPinnedToBottom,
  scrollChatMessagesToEnd,
  scrollChatMessagesToEndNow,
} from './chat-scroll.ts';
export { highlightLua } from './lua-highlighter.ts';
export { statusCommandHTML } from './status-command.ts';
