import type { UserReaction } from '@common/wire/newsfeed';

export interface ReactionType {
  reactionTypeId: number;
  name: string;
  /** Its picture. */
  source: string;
  isLive: 'true';
}

const picture = (name: string) => `assets/gfx/reactions/${name}.png`;

/** What members can say to a post with one tap, in the order in which they are offered. */
export const reactionTypes: readonly ReactionType[] = [
  ['Like', 'thumbs-up'],
  ['Win', 'trophy'],
  ['Quality', 'bottle-with-popping-cork'],
  ['Strong', 'flexed-biceps'],
  ['Funny', 'rolling-on-the-floor-laughing'],
  ['Cool', 'smiling-face-with-sunglasses'],
  ['Dislike', 'thumbs-down-sign'],
].map(([name = '', file = ''], index) => ({
  reactionTypeId: 1000 + index,
  name,
  source: picture(file),
  isLive: 'true',
}));

/** Nothing for one that came after this version. */
export const reactionOf = ({ reactionTypeId }: Pick<UserReaction, 'reactionTypeId'>) =>
  reactionTypes.find((type) => type.reactionTypeId === reactionTypeId);

/** Each kind once, the most frequent first. */
export function countReactions(reactions: readonly UserReaction[] = []) {
  return reactionTypes
    .map((type) => ({
      type,
      count: reactions.filter(({ reactionTypeId }) => reactionTypeId === type.reactionTypeId).length,
    }))
    .filter(({ count }) => count)
    .sort((one, other) => other.count - one.count);
}
