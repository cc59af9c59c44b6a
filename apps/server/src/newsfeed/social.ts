import type { NewsfeedMethods } from '@common/wire/newsfeed';
import { scenePath } from '../demo/scenes';
import { daysFromToday } from '../demo/tools';
import type { Handlers } from '../handlers';
import { isNewerId } from '../record-access';

const demoTweets = [
  { id: 70021, daysAgo: 1, text: 'Both pitches passed their inspection. See you tomorrow!' },
  { id: 70017, daysAgo: 5, text: 'Referees wanted. We have biscuits and we never argue.' },
];

/** Imitates posts from social networks. All accounts show the same posts. */
export const socialHandlers: Handlers<NewsfeedMethods> = {
  getFacebookFeed: ({ instaName, since }, { clubRecord: { club, title, branding } }) => {
    if (!instaName) return {};
    const picture = (kind: Parameters<typeof scenePath>[0], seed: number) => scenePath(kind, seed, club);
    const albumPictures = [picture('match', 31), picture('close', 32), picture('ground', 33)];
    const posts = [
      {
        id: '90110',
        timestamp: toIsoTime(daysFromToday(-2, 18, 5)),
        caption: `Saturday in three pictures. Thank you to everyone who came 💙 #${instaName}`,
        media_type: 'CAROUSEL_ALBUM',
        media_url: picture('match', 31),
        children: { data: albumPictures.map((media_url) => ({ media_type: 'IMAGE' as const, media_url })) },
      },
      {
        id: '90104',
        timestamp: toIsoTime(daysFromToday(-9, 9, 30)),
        caption: 'The best seat in the county is a wet bench.',
        media_type: 'IMAGE',
        media_url: picture('ground', 34),
      },
    ];
    const newPosts = posts.filter(({ timestamp }) => Date.parse(timestamp) > since);
    const account = { profile_picture_url: branding.logo ?? '', name: title, username: instaName };
    return { insta: { business_discovery: { ...account, media: { data: newPosts } } } };
  },

  getTwitterTimeline: ({ screenName, sinceId }, { clubRecord: { title, branding } }) => {
    const newTweets = demoTweets.filter(({ id }) => isNewerId(sinceId, id));
    const timeline = newTweets.map(({ id, daysAgo, text }) => ({
      id,
      text,
      createdAt: { time: daysFromToday(-daysAgo, 16, 20) },
      user: { profileImageURL: branding.logo ?? '', name: title, screenName },
      URLEntities: [],
      extendedMediaEntities: [],
    }));
    return { timeline };
  },
};

const toIsoTime = (time: number) => new Date(time).toISOString();
