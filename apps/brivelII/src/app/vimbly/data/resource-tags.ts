import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** A member, team, event or kind of media that the user has picked, or a tag that is already saved. */
export interface PickedTag extends Partial<ResourceTag> {
  contactLabelId?: number;
  name?: string;
  displayTeam?: boolean;
  eventFixtureId?: number;
  title?: string;
  /** The item of the library that the tag belongs to. */
  clubMediaId?: number;
  /** True if the photo has this tag in the media library, false if it has the tag only in one post. */
  fromVimbly?: boolean;
}

type Post = Pick<NewsfeedPost, 'newsfeedPostId' | 'postItems'>;

/** Used as the id of the post while there is no post yet. */
const MISSING_POST_ID = 1;

export const memberTag = ({ userAccountId, firstName, lastName }: Contact): PickedTag => ({
  userAccountId,
  firstName,
  lastName,
});

export const teamTag = ({ contactLabelId, name, displayTeam }: ContactLabel): PickedTag => ({
  contactLabelId,
  name,
  displayTeam,
});

export const eventTag = ({ eventFixtureId, title }: EventFixture): PickedTag => ({
  eventFixtureId,
  title,
});

/** The id and the type of the member, team or event that a tag shows. Only both together are unique. */
export function tagTargetOf(tag: PickedTag): Pick<ResourceTag, 'targetId' | 'targetType'> {
  const { contactLabelId, userAccountId, eventFixtureId } = tag;
  return {
    targetId: Number(tag.targetId || contactLabelId || userAccountId || eventFixtureId || -1),
    targetType: tag.targetType || impliedTargetType(tag),
  };
}

function impliedTargetType({ contactLabelId, userAccountId }: PickedTag): string {
  if (contactLabelId) return 'CONTACT_LABEL';
  return userAccountId ? 'USER_ACCOUNT' : 'EVENT_FIXTURE';
}

/** Whether both tags show the same member, team or event. */
export function isSameTarget(firstTag: PickedTag, secondTag: PickedTag): boolean {
  const first = tagTargetOf(firstTag);
  const second = tagTargetOf(secondTag);
  return first.targetId === second.targetId && first.targetType === second.targetType;
}

const isPerson = (tag: PickedTag): boolean => tagTargetOf(tag).targetType === 'USER_ACCOUNT';

/**
 * The tags of one photo, with those of its collection. If the photo has tags for people, the collection's people are
 * left out.
 */
export function tagsForItem(
  itemTags: readonly PickedTag[],
  collectionTags: readonly PickedTag[],
): PickedTag[] {
  const hasOwnPeople = itemTags.some(isPerson);
  const usableTags = collectionTags.filter((tag) => !hasOwnPeople || !isPerson(tag));
  const isOnItem = (tag: PickedTag) => itemTags.some((itemTag) => isSameTarget(itemTag, tag));
  return [...itemTags, ...usableTags.filter((tag) => !isOnItem(tag))];
}

/**
 * Converts tags into the format of the server. A tag can belong to a photo in the library, to a photo in a post, or to
 * the whole post.
 */
export function getTagArray(tags: readonly PickedTag[], post?: Post): ResourceTag[] {
  return tags.flatMap((tag) => {
    const { targetId, targetType } = tagTargetOf(tag);
    if (targetId < 0) return [];
    return { ...taggedResourceOf(tag, post), targetId, targetType, ...tagNamesOf(tag) };
  });
}

/** The names in a tag, so that a list can show it without loading the member. */
function tagNamesOf({ userAccountId, firstName, lastName, label }: PickedTag): Partial<ResourceTag> {
  const names: Partial<ResourceTag> = {};
  if (userAccountId) {
    names.userAccountId = userAccountId;
  }
  if (firstName) {
    names.firstName = firstName;
  }
  if (lastName) {
    names.lastName = lastName;
  }
  if (label) {
    names.label = label;
  }
  return names;
}

/** The photo or post to which a tag belongs. */
function taggedResourceOf(tag: PickedTag, post?: Post): Pick<ResourceTag, 'resourceId' | 'resourceType'> {
  const { resourceId, resourceType, clubMediaId, fromVimbly } = tag;
  const isSavedTag = resourceId && resourceType;
  if (isSavedTag) return { resourceId, resourceType };
  const isFilter = tag.targetType === 'Filter';
  if (isFilter) return { resourceId: -1, resourceType: 'FILTER' };
  const isForLibraryItem = fromVimbly;
  if (isForLibraryItem) return { resourceId: clubMediaId, resourceType: 'CLUB_MEDIA' };
  const isForWholePost = !clubMediaId;
  if (isForWholePost) {
    return { resourceId: post?.newsfeedPostId ?? MISSING_POST_ID, resourceType: 'NEWSFEED_POST' };
  }
  const postItem = post?.postItems.find((item) => item.clubMediaId === clubMediaId);
  return { resourceId: postItem?.postItemId, resourceType: 'POST_ITEM' };
}
