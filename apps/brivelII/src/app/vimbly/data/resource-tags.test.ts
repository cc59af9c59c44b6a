/*
 * Checks how picked tags are converted for the server, compared with each other and merged with
 * the tags of a collection.
 */
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { expect, it } from 'vitest';
import { getTagArray, isSameTarget, tagsForItem } from './resource-tags';

const post = {
  newsfeedPostId: 5,
  postItems: [
    { postItemId: 50, clubMediaId: 7 },
    { postItemId: 51, clubMediaId: 8 },
  ],
} as NewsfeedPost;

// Media 8 is item 51 of the post, so a tag on it is saved for 51; with fromVimbly it is saved for
// media 8 itself. Without a media id, the tag goes to post 5.
it.each([
  ['a member on a photo', { userAccountId: 3, clubMediaId: 8 }, [51, 'POST_ITEM', 3, 'USER_ACCOUNT']],
  ['a team on the post', { contactLabelId: 4 }, [5, 'NEWSFEED_POST', 4, 'CONTACT_LABEL']],
  [
    'an event on an item of the library',
    { eventFixtureId: 6, clubMediaId: 8, fromVimbly: true },
    [8, 'CLUB_MEDIA', 6, 'EVENT_FIXTURE'],
  ],
  ['a kind of media', { label: 'Walk-On', targetType: 'Filter', targetId: 99 }, [-1, 'FILTER', 99, 'Filter']],
  [
    'a tag that was already saved',
    { resourceTagId: 1, resourceId: 9, resourceType: 'CLUB_MEDIA', targetId: 3, targetType: 'USER_ACCOUNT' },
    [9, 'CLUB_MEDIA', 3, 'USER_ACCOUNT'],
  ],
])('saves %s', (_, picked, expected) => {
  // The second tag has a negative target id, so getTagArray leaves it out.
  const [tag] = getTagArray([picked, { targetId: -1 }], post);
  expect([tag?.resourceId, tag?.resourceType, tag?.targetId, tag?.targetType]).toEqual(expected);
});

it('distinguishes a team from a member with the same id', () => {
  const saved = { resourceTagId: 1, targetId: 100, targetType: 'CONTACT_LABEL' };
  expect(isSameTarget(saved, { contactLabelId: 100 })).toBe(true);
  // The ids match, but userAccountId implies the type USER_ACCOUNT instead of CONTACT_LABEL.
  expect(isSameTarget(saved, { userAccountId: 100 })).toBe(false);
});

it('applies the tags of a collection to each photo, except for people if the photo has its own', () => {
  const [team, sami, noor] = [{ contactLabelId: 4 }, { userAccountId: 3 }, { userAccountId: 5 }];
  expect(tagsForItem([], [team, sami])).toEqual([team, sami]);
  // noor is a person on the photo, so sami is dropped and the team stays.
  expect(tagsForItem([noor], [team, sami])).toEqual([noor, team]);
  // A team doesn't count as a person, so sami stays, and the shared team is listed once.
  expect(tagsForItem([team], [team, sami])).toEqual([team, sami]);
});
