/*
 * Fetches new posts from the club's Instagram and Twitter accounts and merges them into the
 * newsfeed. Both public methods go through the throttling of the feed sources, and after an answer
 * the source is marked as checked. The posts that are already loaded decide from which point the
 * server is asked for more. The answers are converted to newsfeed posts before they are merged. On
 * the way, an Instagram URL in the club's settings may be replaced by the account name.
 */
import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { DAY_MS } from '@common/time';
import type { ClubRecord } from '@common/wire/session';
import { FeedPostsService } from './feed-posts.service';
import { FeedSourceKind, FeedSourcesService } from './feed-sources.service';
import { sortNewestFirst } from './newsfeed-posts';
import { convertInstagramPost, convertTwitterPost, parseInstagramName } from './social-posts';

/** Loads the posts from the club's social media accounts. */
@Service()
export class SocialFeedService {
  private readonly socket = inject(WebsocketService);
  private readonly dates = inject(DateTimeService);
  private readonly clubs = inject(ClubService);
  /**
   * Keeps the function and not its result, so the rights are read when they are needed.
   */
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly sources = inject(FeedSourcesService);
  private readonly feedPosts = inject(FeedPostsService);

  wsFacebookNewsFeed(): Promise<void> {
    return this.sources.throttleRequest(FeedSourceKind.facebookInstagram, () => this.fetchInstagramPosts());
  }

  private async fetchInstagramPosts(): Promise<void> {
    // Facebook and Instagram share one source, so the posts of both count when looking for the
    // newest.
    const knownPosts = this.feedPosts.posts.filter(({ isInstaFeed, isFBFeed }) => isInstaFeed || isFBFeed);
    // Undefined if no such post is loaded. The request then goes back one month.
    const [newestPost] = sortNewestFirst(knownPosts);
    const { insta } = await this.socket.request(
      'getFacebookFeed',
      {
        facebookPageName: 'dummyName',
        feedFields: ['id', 'message', 'created_time', 'full_picture', 'permalink_url'],
        instaMediaFields: ['id', 'timestamp', 'caption', 'media_url', 'media_type', 'children'],
        instaFields: ['profile_picture_url', 'name', 'username', 'media'],
        since: newestPost?.posted ?? this.dates.monthsAgoMills(1),
        instaName: this.instagramAccountName(),
      },
      { noDuplicates: true },
    );
    // Runs only after an answer, so a failed request doesn't count as a check. It comes before the
    // return below, so an answer without an account does count.
    this.sources.upsertWasChecked(FeedSourceKind.facebookInstagram, DAY_MS);
    const account = insta?.business_discovery;
    if (!account) return;

    // An account can come without media, which then merges an empty list.
    const instagramPosts = account.media?.data ?? [];
    await this.feedPosts.mergeNew(instagramPosts.map((post) => convertInstagramPost(post, account)));
  }

  /** The name of the club's Instagram account, without "@". */
  private instagramAccountName(): string | undefined {
    const enteredName = this.clubs.getCurrentClub().socialHandles?.instagram;
    // The request is still sent then, just without a name.
    if (!enteredName) return undefined;

    let accountName = enteredName;
    const isUrl = enteredName.includes('http');
    if (isUrl && this.rights().clubAdmin) {
      accountName = parseInstagramName(enteredName);
      this.correctInstagramSetting(enteredName, accountName);
    }
    return accountName.replace(/^@/, '');
  }

  /** An administrator has entered the URL of the club's page. This stores the name of the account instead. */
  private correctInstagramSetting(enteredUrl: string, accountName: string): void {
    const { club } = this.clubs.getCurrentClub();
    // Compares with the record it is given, so that a name which was changed in the meantime isn't
    // overwritten. Undefined stands for no change. The club's other accounts are kept by the
    // spread.
    const replaceUrl = ({ socialHandles }: ClubRecord) => {
      const isUnchanged = socialHandles?.instagram === enteredUrl;
      return isUnchanged ? { socialHandles: { ...socialHandles, instagram: accountName } } : undefined;
    };
    const toastPlace = 'nowhere';
    // Not awaited, because the feed can already be loaded with the parsed name.
    void this.account.editClub(club, replaceUrl, toastPlace);
  }

  wsTwitterNewsFeed(): Promise<void> {
    return this.sources.throttleRequest(FeedSourceKind.twitter, () => this.fetchTwitterPosts());
  }

  private async fetchTwitterPosts(): Promise<void> {
    const accountNameOrUrl = this.clubs.getCurrentClub().socialHandles?.twitter;
    // Without an account nothing is requested, and the source isn't marked as checked.
    if (!accountNameOrUrl) return;

    // Accepts a name or a URL. For a URL ending in "/otters" this gives "otters". Without a slash,
    // lastIndexOf returns -1, so the slice starts at 0 and keeps the whole name.
    const screenName = accountNameOrUrl.slice(accountNameOrUrl.lastIndexOf('/') + 1);
    // Posts from elsewhere have no such id and count as -1. Ids of 12 and 40 among them make the
    // request start after 40. With no posts at all, the extra -1 below keeps Math.max from
    // returning -Infinity.
    const knownIds = this.feedPosts.posts.map(({ twitterId = -1 }) => twitterId);
    const { timeline } = await this.socket.request(
      'getTwitterTimeline',
      { screenName, sinceId: Math.max(-1, ...knownIds) },
      { noDuplicates: true },
    );
    // As with Instagram, a request that throws never gets here, so the source stays unchecked.
    this.sources.upsertWasChecked(FeedSourceKind.twitter, DAY_MS);
    await this.feedPosts.mergeNew(timeline.map(convertTwitterPost));
  }
}
