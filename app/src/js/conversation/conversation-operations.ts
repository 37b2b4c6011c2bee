import { accountOfChat, isKnown } from '../core/accounts.ts';
import type { ConversationOperations } from '../core/contracts/conversation.ts';
import type { Hub } from '../core/hub.ts';
import { resolveCodexPlaytestExecutionModel } from '../models/model-catalog.ts';
import { helperSupportsMcpServers, mcpServersMessage } from '../settings/mcp/mcp-servers-settings.ts';
import { knowsMcpServers, loadStartableMcpServers } from '../settings/mcp/server-storage.ts';

export const conversationOperations: ConversationOperations & ThisType<Hub> = {
  sendDiscordPresence() {
    const provider = this.normalizeModelProvider(this.modelProvider);
    const model = this.selectedModel ?? this.getDefaultModelForProvider(provider);
    const enabled = this.isDiscordRpcEnabled();
    this._lastDiscordPresenceKey = `${enabled}|${provider}|${this.selectedModel}`;
    this.wsManager?.send({
      type: 'discord_presence',
      discord_rpc_enabled: enabled,
      provider,
      model,
      model_label: this.getComposerModelDisplayLabel(model),
    });
  },

  async sendMcpServersPreference() {
    if (!knowsMcpServers()) return;
    const socket = this.wsManager.ws;
    const supported = await helperSupportsMcpServers((path) => this.setupFlow.getHelperSetup(path));
    // A connection that opened meanwhile sends the list itself.
    if (!supported || this.wsManager.ws !== socket) return;
    this.wsManager.send(mcpServersMessage(loadStartableMcpServers(this.secrets)));
  },

  submitAutoPromptToChat(content, chat, options = {}) {
    const { messageSender } = this;
    if (this.isChatProcessing(chat.id) || this.messageEditor.isWritingScripts(chat.id)) {
      messageSender.queueMessageForChat(chat.id, { content, images: [], ...options });
    } else messageSender.sendContentToChat(content, chat, false, [], options);
  },

  prewarmCodexSession(chat) {
    try {
      // A chat pinned to another provider must not get a session of the composer's Codex model.
      const isCodex =
        this.normalizeModelProvider(this.modelProvider) === 'codex' &&
        this.getChatProvider(chat, 'codex') === 'codex';
      const account = accountOfChat(this, chat.id);
      if (!isCodex || !isKnown(account) || !this.canPrewarmCodexSession(chat)) return false;
      if (this.prewarmedChatIds.has(chat.id)) return false;
      const { useQuorvexCredits } = account.choices;
      const sent = this.wsManager.send({
        type: 'prewarm',
        session_id: chat.id,
        provider: 'codex',
        api_key: account.key,
        model: this.selectedModel ?? this.getDefaultModelForProvider('codex'),
        message_index: 1,
        use_quorvex_credits: useQuorvexCredits,
        bring_your_own_ai_subscription: !useQuorvexCredits,
        quorvex_credit_route_priority: useQuorvexCredits ? this.getQuorvexCreditsRoutePriority() : undefined,
        codex_playtest_subagent_model: resolveCodexPlaytestExecutionModel(
          this.getEffectiveCodexPlaytestSubagentModelPreference({ useQuorvexCredits }),
        ),
        sourcecontrol_state: chat.sourcecontrolState,
      });
      if (sent) {
        this.prewarmedChatIds.add(chat.id);
        this.store
          .chatLifetime(chat.id)
          .addEventListener('abort', () => this.prewarmedChatIds.delete(chat.id), { once: true });
      }
      return sent;
    } catch (error) {
      console.warn('[PREWARM] Could not prewarm the session:', error);
      return false;
    }
  },
};
