import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are rendered and removed together. */
const BLOCK_SIZE = 10;

export interface MessageBlock {
  key: string;
  messages: ConversationMessage[];
}

/**
 * Divides a list of messages into blocks. They stay the same when messages are added at the beginning or end, so that
 * these blocks aren't rendered again.
 */
export class MessageBlocks {
  private readonly blockKeys = new Set<string>();
  private previousBlocks = new Map<string, MessageBlock>();

  divide(messages: readonly ConversationMessage[]): MessageBlock[] {
    const keys = messages.map(messageKey);
    const first = keys.findIndex((key) => this.blockKeys.has(key));
    // Older messages are divided backwards, starting at the first known block.
    for (let at = first; at > 0; at -= BLOCK_SIZE) {
      this.blockKeys.add(keys[at] as string);
    }
    const last = keys.reduce((found, key, at) => (this.blockKeys.has(key) ? at : found), -1);

    const blocks: MessageBlock[] = [];
    messages.forEach((message, at) => {
      const key = keys[at] as string;
      const block = blocks[blocks.length - 1];
      // Messages that fill a gap join the block around them, which may therefore become larger.
      const isFull = !!block && block.messages.length >= (at > last ? BLOCK_SIZE : 3 * BLOCK_SIZE);
      if (block && !isFull && !this.blockKeys.has(key)) return void block.messages.push(message);

      this.blockKeys.add(key);
      blocks.push({ key, messages: [message] });
    });
    // Returns the same object for a block that hasn't changed, so that it isn't rendered again.
    const same = blocks.map((block) => {
      const before = this.previousBlocks.get(block.key);
      return before && hasSameEntries(before.messages, block.messages) ? before : block;
    });
    this.previousBlocks = new Map(same.map((block) => [block.key, block]));
    return same;
  }
}

const hasSameEntries = <T>(one: readonly T[], other: readonly T[]) =>
  one.length === other.length && one.every((entry, at) => entry === other[at]);

/**
 * A permanent key for a message. The id changes when the server receives it, but the sender and the local time don't.
 */
export const messageKey = ({ userAccountId, sentLocal, conversationMessageId }: ConversationMessage) =>
  sentLocal > 0 ? `${userAccountId}-${sentLocal}` : String(conversationMessageId);
