import type { UserReaction } from '@common/wire/newsfeed';

export interface ReactionType {
  reactionTypeId: number;
  name: string;
  /** The URL of the reaction's image. */
  source: string;
  isLive: 'true';
}

const reactionImage = (name: string) => `assets/gfx/reactions/${name}.png`;

/** The reactions that members can choose from, in this order. */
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
  source: reactionImage(file),
  isLive: 'true',
}));

/** Finds the type of a reaction. Undefined for types that were added after this version of the app. */
export const findReactionType = ({ reactionTypeId }: Pick<UserReaction, 'reactionTypeId'>) =>
  reactionTypes.find((type) => type.reactionTypeId === reactionTypeId);

/** Counts how often each reaction was chosen, the most frequent first. */
export function countReactions(reactions: readonly UserReaction[] = []) {
  const counts = reactionTypes.map((type) => {
    const reactionsOfType = reactions.filter(({ reactionTypeId }) => reactionTypeId === type.reactionTypeId);
    return { type, count: reactionsOfType.length };
  });
  return counts.filter(({ count }) => count > 0).sort((a, b) => b.count - a.count);
}
