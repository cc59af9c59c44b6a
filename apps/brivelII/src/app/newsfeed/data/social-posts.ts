import type { InstagramAccount, InstagramMedia, NewsfeedPost, TwitterStatus } from '@common/wire/newsfeed';
import { DateTime } from 'luxon';
import { createEmptyPost } from './newsfeed-posts';

type TwitterMedia = NonNullable<TwitterStatus['extendedMediaEntities']>[number];

/** The fields of an item without a picture or video from the app. */
const NO_CONTENT = { customPracticeId: -1, contentType: 'CustomPractice', contentId: -1 } as const;

/** Converts a post from the club's Instagram account into a post of the newsfeed. */
export function convertInstagramPost(media: InstagramMedia, account: InstagramAccount): NewsfeedPost {
  const { caption = '', media_url: remoteImage = '', media_type: mediaType, children } = media;
  const id = parseInt(media.id, 10);
  return {
    ...createEmptyPost([{ ...NO_CONTENT, caption, remoteImage, mediaType, children }]),
    ...textFields(caption),
    newsfeedPostId: id,
    instaId: id,
    isInstaFeed: true,
    posted: DateTime.fromISO(media.timestamp).toMillis(),
    socialUser: {
      profileImageURL: account.profile_picture_url,
      name: account.name,
      screenName: account.username,
    },
  };
}

export function convertTwitterPost(status: TwitterStatus): NewsfeedPost {
  const { user, retweetedStatus, URLEntities = [], extendedMediaEntities = [] } = status;
  const caption = retweetedStatus ? `RT ${retweetedStatus.text}` : status.text;
  const [media] = extendedMediaEntities;
  const item = {
    ...NO_CONTENT,
    caption,
    link: URLEntities[0]?.expandedURL,
    remoteImage: twitterMediaUrl(media),
    mediaType: media?.type?.toUpperCase() ?? '',
  };
  const id = parseInt(String(status.id), 10);
  return {
    ...createEmptyPost([item]),
    ...textFields(caption),
    newsfeedPostId: id,
    twitterId: id,
    isTweet: true,
    posted: parseInt(String(status.createdAt.time), 10),
    socialUser: {
      profileImageURL: user.profileImageURL.replace('http:', 'https:'),
      name: user.name,
      screenName: user.screenName,
    },
  };
}

/** The address of the picture or video in a tweet. Empty if there is none. */
function twitterMediaUrl(media: TwitterMedia | undefined): string {
  if (!media?.type) return '';

  const [, secondVariant] = media.videoVariants ?? [];
  return secondVariant?.url ?? media.mediaURLHttps;
}

const textFields = (mainMessage: string) => ({ mainMessage, captionFirst100: mainMessage.slice(0, 24) });

/** Returns the account's name, even if somebody entered the address of its page. */
export function parseInstagramName(nameOrUrl: string): string {
  const [, nameInUrl] = /^https?:\/\/[^/]*\/([^/?#]*)/i.exec(nameOrUrl.trim()) ?? [];
  return nameInUrl ?? nameOrUrl;
}
