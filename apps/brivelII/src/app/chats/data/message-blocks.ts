import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are rendered and removed together. */
const BLOCK_SIZE = 10;
/** A block grows when missing messages are loaded between its own. It is divided if it has more messages than this. */
const MAX_BLOCK_SIZE = 3 * BLOCK_SIZE;

export interface MessageBlock {
  /** The key of the block's first message. */
  key: string;
  messages: ConversationMessage[];
}

/**
 * Divides a list of messages into blocks. They stay the same when messages are added at the beginning or end, so that
 * these blocks aren't rendered again.
 */
export class MessageBlocks {
  /** The keys of the messages with which a block begins. */
  private readonly blockKeys = new Set<string>();
  private previousBlocks = new Map<string, MessageBlock>();

  divideIntoBlocks(messages: readonly ConversationMessage[]): MessageBlock[] {
    const keys = messages.map(messageKey);
    this.divideOlderMessages(keys);
    const lastBlockStart = this.findLastBlockStart(keys);

    const blocks: MessageBlock[] = [];
    messages.forEach((message, index) => {
      const key = keys[index] as string;
      const currentBlock = blocks.at(-1);
      const isInLastBlock = index > lastBlockStart;
      const maxSize = isInLastBlock ? BLOCK_SIZE : MAX_BLOCK_SIZE;
      const isFull = !!currentBlock && currentBlock.messages.length >= maxSize;
      const startsNewBlock = !currentBlock || isFull || this.blockKeys.has(key);
      if (startsNewBlock) {
        this.blockKeys.add(key);
        blocks.push({ key, messages: [message] });
      } else {
        currentBlock.messages.push(message);
      }
    });
    return this.reuseUnchangedBlocks(blocks);
  }

  /** Divides the messages before the first existing block. It counts backwards, so that this block stays the same. */
  private divideOlderMessages(keys: readonly string[]): void {
    const firstBlockStart = keys.findIndex((key) => this.blockKeys.has(key));
    for (let index = firstBlockStart; index > 0; index -= BLOCK_SIZE) {
      this.blockKeys.add(keys[index] as string);
    }
  }

  private findLastBlockStart(keys: readonly string[]): number {
    let index = keys.length - 1;
    while (index >= 0 && !this.blockKeys.has(keys[index] as string)) {
      index--;
    }
    return index;
  }

  /** Replaces each block that hasn't changed by the previous object, so that it isn't rendered again. */
  private reuseUnchangedBlocks(blocks: readonly MessageBlock[]): MessageBlock[] {
    const reusedBlocks = blocks.map((block) => {
      const previousBlock = this.previousBlocks.get(block.key);
      const isUnchanged = previousBlock && hasSameEntries(previousBlock.messages, block.messages);
      return isUnchanged ? previousBlock : block;
    });
    this.previousBlocks = new Map(reusedBlocks.map((block) => [block.key, block]));
    return reusedBlocks;
  }
}

const hasSameEntries = <T>(first: readonly T[], second: readonly T[]) =>
  first.length === second.length && first.every((entry, index) => entry === second[index]);

/**
 * A permanent key for a message. The id changes when the server receives the message, but the sender and the local time
 * don't.
 */
export const messageKey = ({ userAccountId, sentLocal, conversationMessageId }: ConversationMessage) =>
  sentLocal > 0 ? `${userAccountId}-${sentLocal}` : String(conversationMessageId);
