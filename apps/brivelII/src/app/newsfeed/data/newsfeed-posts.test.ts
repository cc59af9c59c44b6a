/*
 * Checks how the feed is put together from plain data, without services or a server. Small
 * builders make posts whose id also sets their age, so a list of ids is enough to show the order.
 * The tests cover the placing of the app's own cards, the merging of reactions and the conversion
 * of social media posts.
 */
import type { NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import { expect, it } from 'vitest';
import { createEmptyPost, insertAppCards, mergePosts } from './newsfeed-posts';
import { convertInstagramPost, convertTwitterPost, parseInstagramName } from './social-posts';

/**
 * A higher id means a newer post: post(3) is posted at 3000 and its item has id 30.
 */
const post = (newsfeedPostId: number, fields: Partial<NewsfeedPost> = {}): NewsfeedPost => ({
  ...createEmptyPost([{ postItemId: newsfeedPostId * 10, caption: '', customPracticeId: -1 }]),
  newsfeedPostId,
  posted: newsfeedPostId * 1000,
  ...fields,
});
/**
 * Runs from old to new, while the expected ids run from new to old.
 */
const feed = (count: number) => Array.from({ length: count }, (_, index) => post(index + 1));

it.each([
  [3, { canShowIntroduction: true, hasProducts: false, hasReels: false }, [3, 2, 1, 1234]],
  [4, { canShowIntroduction: true, hasProducts: false, hasReels: false }, [4, 3, 2, 1]],
  [
    10,
    { canShowIntroduction: true, hasProducts: true, hasReels: true },
    [10, 9, 4321, 8, 54321, 7, 6, 5, 4, 3, 2, 1],
  ],
  [
    10,
    { canShowIntroduction: true, hasProducts: false, hasReels: true },
    [10, 9, 8, 7, 54321, 6, 5, 4, 3, 2, 1],
  ],
])('inserts the app’s own cards among %i posts', (count, cards, ids) => {
  // Ids 1234, 4321 and 54321 are the app's cards. 54321 has four entries before it in both long
  // feeds, whether or not 4321 is one of them.
  const shown = insertAppCards(feed(count), { clubSince: 1, ...cards });
  expect(shown.map(({ newsfeedPostId }) => newsfeedPostId)).toEqual(ids);
});

it('keeps only the latest reaction of each member, on the post and on each item', () => {
  const reaction = (userAccountId: number, reactionTypeId: number, postItemId = -1): UserReaction => ({
    userAccountId,
    newsfeedPostId: 1,
    postItemId,
    commentId: -1,
    reactionTypeId,
  });
  const stored = post(1, { userReactions: [reaction(7, 1000), reaction(8, 1000)] });
  // Member 7's 1001 replaces the stored 1000, 1002 goes to item 10, and the reaction to post 99
  // must not appear.
  const news = [reaction(7, 1001), reaction(7, 1002, 10), { ...reaction(7, 1000), newsfeedPostId: 99 }];
  const { merged } = mergePosts([stored], [post(1)], news);
  expect(merged).toMatchObject([
    {
      userReactions: [reaction(7, 1001), reaction(8, 1000)],
      postItems: [{ userReactions: [reaction(7, 1002, 10)] }],
    },
  ]);
});

it('converts posts from social media', () => {
  const account = { profile_picture_url: 'p', name: 'Otters', username: 'otters' };
  const caption = 'A caption of thirty characters';
  const media = { id: '12', timestamp: '2026-05-02T10:00:00+0000', caption, media_type: 'IMAGE' };
  // Date.UTC counts months from 0, so 4 is May. The caption of 30 characters is cut to 24.
  expect(convertInstagramPost(media, account)).toMatchObject({
    newsfeedPostId: 12,
    posted: Date.UTC(2026, 4, 2, 10),
    captionFirst100: caption.slice(0, 24),
    postItems: [{ remoteImage: '' }],
  });
  const status = {
    id: '34',
    text: 'ours',
    retweetedStatus: { text: 'theirs' },
    createdAt: { time: '5000' },
    user: { profileImageURL: 'http://x.example/a', name: 'Otters', screenName: 'otters' },
    extendedMediaEntities: [
      { type: 'video', videoVariants: [{ url: 'one' }, { url: 'two' }], mediaURLHttps: 'm' },
    ],
  };
  const [film] = status.extendedMediaEntities;
  // The retweeted text wins over the status's own, and the second video variant is taken.
  expect(convertTwitterPost(status)).toMatchObject({
    mainMessage: 'RT theirs',
    posted: 5000,
    socialUser: { profileImageURL: 'https://x.example/a' },
    postItems: [{ remoteImage: 'two', mediaType: 'VIDEO' }],
  });
  // With only one variant, the still picture is used instead.
  const single = { ...status, extendedMediaEntities: [{ ...film!, videoVariants: [{ url: 'one' }] }] };
  expect(convertTwitterPost(single).postItems[0]?.remoteImage).toBe('m');
  expect(parseInstagramName('https://www.instagram.com/otters/?hl=en')).toBe('otters');
});
