import type { ServerOnly } from '@common/visibility';
import type { ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { acceptedMembersAmong, team } from '../contacts/record-access';
import { event } from '../events/record-access';
import { type Session, type WithUntrustedIds, refuseUnless } from '../handlers';
import { pushChangedPost } from '../newsfeed/deleted-media';
import { feedOf } from '../newsfeed/feed';
import { matchesId } from '../record-access';
import { canChangeMedia, media, mediaOfClub } from './media';

interface TaggedRecord {
  resourceTags?: ResourceTag[];
}

/** Adds a tag to a record. If somebody else has already added the same tag, returns the existing one. */
export function addTag(record: TaggedRecord, tag: ResourceTag): ResourceTag {
  const { resourceTags = [] } = record;
  const existingTag = resourceTags.find(
    ({ targetType, targetId }) => targetType === tag.targetType && targetId === tag.targetId,
  );
  if (existingTag) return existingTag;

  record.resourceTags = [...resourceTags, tag];
  return tag;
}

/** Removes the requested tags from a record. Returns their ids. */
export function removeTags(record: TaggedRecord, isRequested: (resourceTagId: number) => boolean): number[] {
  const { resourceTags = [] } = record;
  const removedTags = resourceTags.filter(({ resourceTagId = 0 }) => isRequested(resourceTagId));
  if (removedTags.length) {
    record.resourceTags = resourceTags.filter((tag) => !removedTags.includes(tag));
  }
  return removedTags.map(({ resourceTagId = 0 }) => resourceTagId);
}

/** Finds the picture, video or post that somebody wants to tag. People can tag only their own posts. */
export function findRecordToTag(
  session: Session,
  { resourceType, resourceId }: WithUntrustedIds<ResourceTag>,
): { record: TaggedRecord; resourceId: number } {
  if (resourceType === 'CLUB_MEDIA') {
    const item = media(session, resourceId, 'change');
    return { record: item, resourceId: item.clubMediaId };
  }

  const posts = ownPosts(session);
  const postItems = posts.flatMap((post) => post.postItems);
  const ownRecords =
    resourceType === 'POST_ITEM'
      ? postItems.map((item) => ({ record: item, resourceId: item.postItemId ?? 0 }))
      : posts.map((post) => ({ record: post, resourceId: post.newsfeedPostId }));
  const requestedRecord = ownRecords.find((own) => matchesId(resourceId, own.resourceId));
  refuseUnless(requestedRecord, 'Only your own posts, pictures and videos can be tagged');
  return requestedRecord;
}

function ownPosts({ world, userId, clubRecord }: Session): ServerOnly<NewsfeedPost>[] {
  return [...feedOf(world).values()]
    .map(({ post }) => post)
    .filter(
      ({ userAccountId, addressBookId }) =>
        userAccountId === userId && addressBookId === clubRecord.addressBookId,
    );
}

/** Removes the requested tags from the person’s own posts, and from the pictures in them. */
export function removePostTags(session: Session, isRequested: (resourceTagId: number) => boolean): number[] {
  const records = ownPosts(session).flatMap((post) => [post, ...post.postItems]);
  return records.flatMap((record) => removeTags(record, isRequested));
}

/**
 * Takes the names of the person and their children off a post, if one of the requested tags in it names them. They don’t
 * have to wait for its author or an administrator. The pictures in the club’s library stay tagged. Otherwise, members
 * could publish a picture of a child who mustn’t be in photos. Returns the ids of the removed tags.
 */
export function removeNamesOfFamily(
  session: Session,
  isRequested: (resourceTagId: number) => boolean,
): number[] {
  const { world, clubRecord } = session;
  const removedIds: number[] = [];
  for (const entry of feedOf(world).values()) {
    const { post } = entry;
    if (post.addressBookId !== clubRecord.addressBookId) continue;

    const records = [post, ...post.postItems];
    const names = new Set(
      records
        .flatMap(({ resourceTags = [] }) => resourceTags)
        .filter(({ resourceTagId = 0 }) => isRequested(resourceTagId))
        .filter(({ targetId, targetType }) => targetType === 'USER_ACCOUNT' && session.canActFor(targetId))
        .map(({ targetId }) => targetId),
    );
    if (!names.size) continue;

    for (const record of records) {
      const tagIds = (record.resourceTags ?? [])
        .filter(({ targetId, targetType }) => targetType === 'USER_ACCOUNT' && names.has(targetId))
        .map(({ resourceTagId = 0 }) => resourceTagId);
      removedIds.push(...removeTags(record, (id) => tagIds.includes(id)));
    }
    entry.edited = Date.now();
    if (post.posted >= 0) {
      pushChangedPost(session, entry);
    }
  }
  return removedIds;
}

/**
 * Returns the tag for the copy of a picture that shows a former member. Former members can’t be tagged any more, but
 * the copy keeps the tag of the original picture.
 */
export function copyTagOfFormerMember(
  session: Session,
  tag: WithUntrustedIds<ResourceTag>,
): ResourceTag | undefined {
  if (tag.resourceType !== 'CLUB_MEDIA' || tag.targetType !== 'USER_ACCOUNT') return undefined;
  const isStillMember = acceptedMembersAmong(session, [tag.targetId]).length > 0;
  if (isStillMember) return undefined;

  const existingTag = mediaOfClub(session)
    .filter((item) => canChangeMedia(session, item))
    .flatMap(({ resourceTags }) => resourceTags)
    .find(({ targetId, targetType }) => targetType === tag.targetType && matchesId(tag.targetId, targetId));
  if (!existingTag) return undefined;

  const resourceTagId = session.world.nextId('resourceTag');
  return { ...existingTag, resourceTagId, tagged: Date.now(), taggedById: session.userId };
}

/** Creates a tag for a member, team or event of this club. The name in it comes from the server’s own records. */
export function createTag(
  session: Session,
  {
    resourceType,
    targetType,
    targetId,
  }: Pick<WithUntrustedIds<ResourceTag>, 'resourceType' | 'targetType' | 'targetId'>,
): ResourceTag {
  const resourceTagId = session.world.nextId('resourceTag');
  const tag = { resourceTagId, resourceType, targetType, tagged: Date.now(), taggedById: session.userId };
  if (targetType === 'USER_ACCOUNT') {
    const [taggedMember] = acceptedMembersAmong(session, [targetId]);
    const person = taggedMember && session.world.personIn(session.club, taggedMember.userAccountId);
    refuseUnless(person, 'We can’t find this member');
    const { firstName, lastName } = person;
    return { ...tag, targetId: taggedMember.userAccountId, firstName, lastName };
  }
  if (targetType === 'CONTACT_LABEL') {
    const { teamId, name: label } = team(session, targetId, 'see');
    return { ...tag, targetId: teamId, label };
  }

  refuseUnless(targetType === 'EVENT_FIXTURE', 'This doesn’t belong to this club');
  return { ...tag, targetId: event(session, targetId, 'see').eventFixtureId };
}

export const MAX_TAGS_LENGTH = 200;
