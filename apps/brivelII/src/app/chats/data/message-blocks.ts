import type { ConversationMessage } from '@common/wire/chats';

/** So many messages are drawn, and put away, together. */
const BLOCK = 10;

export interface MessageBlock {
  key: string;
  messages: ConversationMessage[];
}

/**
 * Cuts a list of messages into blocks that stay the same when older messages come before them and new ones behind, so
 * that what is drawn already isn't drawn again.
 */
export class MessageBlocks {
  private readonly starts = new Set<string>();
  private known = new Map<string, MessageBlock>();

  arrange(messages: readonly ConversationMessage[]): MessageBlock[] {
    const keys = messages.map(keyOfMessage);
    const first = keys.findIndex((key) => this.starts.has(key));
    // Older ones are cut from where the known ones begin.
    for (let at = first; at > 0; at -= BLOCK) {
      this.starts.add(keys[at] as string);
    }
    const last = keys.reduce((found, key, at) => (this.starts.has(key) ? at : found), -1);

    const blocks: MessageBlock[] = [];
    messages.forEach((message, at) => {
      const key = keys[at] as string;
      const block = blocks[blocks.length - 1];
      // What fills a gap joins the messages around it.
      const isFull = !!block && block.messages.length >= (at > last ? BLOCK : 3 * BLOCK);
      if (block && !isFull && !this.starts.has(key)) return void block.messages.push(message);

      this.starts.add(key);
      blocks.push({ key, messages: [message] });
    });
    // Who shows a block that didn't change has nothing to do.
    const same = blocks.map((block) => {
      const before = this.known.get(block.key);
      return before && isSameList(before.messages, block.messages) ? before : block;
    });
    this.known = new Map(same.map((block) => [block.key, block]));
    return same;
  }
}

const isSameList = <T>(one: readonly T[], other: readonly T[]) =>
  one.length === other.length && one.every((entry, at) => entry === other[at]);

/** Names a message for good: its sender and the time on the sending device don't change when the server numbers it. */
export const keyOfMessage = ({ userAccountId, sentLocal, conversationMessageId }: ConversationMessage) =>
  sentLocal > 0 ? `${userAccountId}-${sentLocal}` : String(conversationMessageId);
