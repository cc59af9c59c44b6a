import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** A member, a team, an event or a kind of the media filter that somebody picked, or a tag that was saved before. */
export interface PickedTag extends Partial<ResourceTag> {
  contactLabelId?: number;
  name?: string;
  displayTeam?: boolean;
  eventFixtureId?: number;
  title?: string;
  /** The item of the library that it belongs to. */
  clubMediaId?: number;
  /** It is for that item itself, not for its place in a post. */
  fromVimbly?: boolean;
}

type Post = Pick<NewsfeedPost, 'newsfeedPostId' | 'postItems'>;

export const pickedMember = ({ userAccountId, firstName, lastName }: Contact): PickedTag => ({
  userAccountId,
  firstName,
  lastName,
});

export const pickedTeam = ({ contactLabelId, name, displayTeam }: ContactLabel): PickedTag => ({
  contactLabelId,
  name,
  displayTeam,
});

export const pickedEvent = ({ eventFixtureId, title }: EventFixture): PickedTag => ({
  eventFixtureId,
  title,
});

/** Whom or what a tag shows. Ids of members, teams and events overlap, so both belong together. */
export function targetOf(item: PickedTag): Pick<ResourceTag, 'targetId' | 'targetType'> {
  const { contactLabelId, userAccountId, eventFixtureId } = item;
  const implied = contactLabelId ? 'CONTACT_LABEL' : userAccountId ? 'USER_ACCOUNT' : 'EVENT_FIXTURE';
  return {
    targetId: Number(item.targetId || contactLabelId || userAccountId || eventFixtureId || -1),
    targetType: item.targetType || implied,
  };
}

export function isSameTarget(one: PickedTag, other: PickedTag): boolean {
  const [a, b] = [targetOf(one), targetOf(other)];
  return a.targetId === b.targetId && a.targetType === b.targetType;
}

const isPerson = (tag: PickedTag): boolean => targetOf(tag).targetType === 'USER_ACCOUNT';

/** What one photo of a collection shows. Where people are named on it, nobody else of the collection is on it. */
export function tagsOfOne(own: readonly PickedTag[], ofAll: readonly PickedTag[]): PickedTag[] {
  const isNamed = own.some(isPerson);
  const others = ofAll.filter(
    (tag) => !(isNamed && isPerson(tag)) && !own.some((one) => isSameTarget(one, tag)),
  );
  return [...own, ...others];
}

/** Tags as the server saves them: of an item of the library, of its place in the post, or of the whole post. */
export function getTagArray(items: readonly PickedTag[], post?: Post): ResourceTag[] {
  return items.flatMap((item) => {
    const { targetId, targetType } = targetOf(item);
    if (targetId < 0) return [];
    return [{ ...resourceOf(item, post), targetId, targetType, ...shownOf(item) }];
  });
}

/** By which a list can show it before anybody looks it up. */
function shownOf({ userAccountId, firstName, lastName, label }: PickedTag): Partial<ResourceTag> {
  return {
    ...(userAccountId && { userAccountId }),
    ...(firstName && { firstName }),
    ...(lastName && { lastName }),
    ...(label && { label }),
  };
}

function resourceOf(item: PickedTag, post?: Post): Pick<ResourceTag, 'resourceId' | 'resourceType'> {
  const { resourceId, resourceType, clubMediaId, fromVimbly } = item;
  const isFilter = item.targetType === 'Filter';
  if (resourceId && resourceType) return { resourceId, resourceType };
  if (isFilter) return { resourceId: -1, resourceType: 'FILTER' };
  if (fromVimbly) return { resourceId: clubMediaId, resourceType: 'CLUB_MEDIA' };
  if (!clubMediaId) return { resourceId: post?.newsfeedPostId ?? 1, resourceType: 'NEWSFEED_POST' };

  const place = post?.postItems.find((postItem) => postItem.clubMediaId === clubMediaId);
  return { resourceId: place?.postItemId, resourceType: 'POST_ITEM' };
}
