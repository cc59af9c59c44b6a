import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are rendered and removed together. */
const BLOCK = 10;

export interface MessageBlock {
  key: string;
  messages: ConversationMessage[];
}

/**
 * Divides a list of messages into blocks. They stay the same when messages are added at the beginning or end, so that
 * these blocks aren't rendered again.
 */
export class MessageBlocks {
  private readonly starts = new Set<string>();
  private known = new Map<string, MessageBlock>();

  arrange(messages: readonly ConversationMessage[]): MessageBlock[] {
    const keys = messages.map(keyOfMessage);
    const first = keys.findIndex((key) => this.starts.has(key));
    // Older messages are divided backwards, starting at the first known block.
    for (let at = first; at > 0; at -= BLOCK) {
      this.starts.add(keys[at] as string);
    }
    const last = keys.reduce((found, key, at) => (this.starts.has(key) ? at : found), -1);

    const blocks: MessageBlock[] = [];
    messages.forEach((message, at) => {
      const key = keys[at] as string;
      const block = blocks[blocks.length - 1];
      // Messages that fill a gap join the block around them, which may therefore become larger.
      const isFull = !!block && block.messages.length >= (at > last ? BLOCK : 3 * BLOCK);
      if (block && !isFull && !this.starts.has(key)) return void block.messages.push(message);

      this.starts.add(key);
      blocks.push({ key, messages: [message] });
    });
    // Returns the same object for a block that hasn't changed, so that it isn't rendered again.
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

/**
 * A permanent key for a message. The id changes when the server receives it, but the sender and the local time don't.
 */
export const keyOfMessage = ({ userAccountId, sentLocal, conversationMessageId }: ConversationMessage) =>
  sentLocal > 0 ? `${userAccountId}-${sentLocal}` : String(conversationMessageId);
