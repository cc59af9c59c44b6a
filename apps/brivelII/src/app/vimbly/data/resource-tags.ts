import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** A member, team, event or kind of media that the person has picked, or a tag that is already saved. */
export interface PickedTag extends Partial<ResourceTag> {
  contactLabelId?: number;
  name?: string;
  displayTeam?: boolean;
  eventFixtureId?: number;
  title?: string;
  /** The item of the library that the tag belongs to. */
  clubMediaId?: number;
  /** True if the tag belongs to the library's item, and not to its place in a post. */
  fromVimbly?: boolean;
}

type Post = Pick<NewsfeedPost, 'newsfeedPostId' | 'postItems'>;

export const memberTag = ({ userAccountId, firstName, lastName }: Contact): PickedTag => ({
  userAccountId,
  firstName,
  lastName,
});

export const pickedTeam = ({ contactLabelId, name, displayTeam }: ContactLabel): PickedTag => ({
  contactLabelId,
  name,
  displayTeam,
});

export const eventTag = ({ eventFixtureId, title }: EventFixture): PickedTag => ({
  eventFixtureId,
  title,
});

/**
 * The id and type of what a tag shows. The id alone isn't unique, because members, teams and events can have the same
 * one.
 */
export function tagTargetOf(item: PickedTag): Pick<ResourceTag, 'targetId' | 'targetType'> {
  const { contactLabelId, userAccountId, eventFixtureId } = item;
  const implied = contactLabelId ? 'CONTACT_LABEL' : userAccountId ? 'USER_ACCOUNT' : 'EVENT_FIXTURE';
  return {
    targetId: Number(item.targetId || contactLabelId || userAccountId || eventFixtureId || -1),
    targetType: item.targetType || implied,
  };
}

export function isSameTarget(one: PickedTag, other: PickedTag): boolean {
  const [a, b] = [tagTargetOf(one), tagTargetOf(other)];
  return a.targetId === b.targetId && a.targetType === b.targetType;
}

const isPerson = (tag: PickedTag): boolean => tagTargetOf(tag).targetType === 'USER_ACCOUNT';

/**
 * The tags of one photo in a collection. If people are tagged on the photo itself, the people of the collection are
 * left out.
 */
export function tagsForItem(
  itemTags: readonly PickedTag[],
  collectionTags: readonly PickedTag[],
): PickedTag[] {
  const isNamed = itemTags.some(isPerson);
  const others = collectionTags.filter(
    (tag) => !(isNamed && isPerson(tag)) && !itemTags.some((one) => isSameTarget(one, tag)),
  );
  return [...itemTags, ...others];
}

/**
 * Converts tags into the format of the server. A tag can belong to an item of the library, to its place in a post, or
 * to the whole post.
 */
export function getTagArray(items: readonly PickedTag[], post?: Post): ResourceTag[] {
  return items.flatMap((item) => {
    const { targetId, targetType } = tagTargetOf(item);
    if (targetId < 0) return [];
    return [{ ...taggedResourceOf(item, post), targetId, targetType, ...tagNamesOf(item) }];
  });
}

/** The names, so that a list can show the tag without loading the member. */
function tagNamesOf({ userAccountId, firstName, lastName, label }: PickedTag): Partial<ResourceTag> {
  return {
    ...(userAccountId && { userAccountId }),
    ...(firstName && { firstName }),
    ...(lastName && { lastName }),
    ...(label && { label }),
  };
}

function taggedResourceOf(item: PickedTag, post?: Post): Pick<ResourceTag, 'resourceId' | 'resourceType'> {
  const { resourceId, resourceType, clubMediaId, fromVimbly } = item;
  const isFilter = item.targetType === 'Filter';
  if (resourceId && resourceType) return { resourceId, resourceType };
  if (isFilter) return { resourceId: -1, resourceType: 'FILTER' };
  if (fromVimbly) return { resourceId: clubMediaId, resourceType: 'CLUB_MEDIA' };
  if (!clubMediaId) return { resourceId: post?.newsfeedPostId ?? 1, resourceType: 'NEWSFEED_POST' };

  const place = post?.postItems.find((postItem) => postItem.clubMediaId === clubMediaId);
  return { resourceId: place?.postItemId, resourceType: 'POST_ITEM' };
}
