import { HOUR_MS, MINUTE_MS } from '@common/time';
import type { NewsfeedComment, UserReaction } from '@common/wire/newsfeed';
import { daysFromToday, Dice } from '../demo/tools';
import { eventsOf, type StoredEvent } from '../events/state';
import { mediaOf } from '../shared/media';
import type { World } from '../world';
import type { FeedEntry } from './feed';
import { brannocsPosts, type DemoPost, saltmarshPosts, ternPosts } from './posts';

const demoPosts = { saltmarsh: saltmarshPosts, tern: ternPosts, brannocs: brannocsPosts };

/** Makes up the posts of the demo clubs in the last weeks. */
export function* demoFeed(world: World): Generator<FeedEntry> {
  for (const [club, posts] of Object.entries(demoPosts)) {
    const teller = new DemoFeedWriter(world, club);
    for (const script of posts) {
      yield teller.createEntry(script);
    }
  }
}

class DemoFeedWriter {
  private readonly dice = new Dice(41);
  private readonly usedMediaIds = new Set<number>();

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {}

  createEntry(script: DemoPost): FeedEntry {
    const { world, club, dice } = this;
    const { addressBookId } = world.clubs.get(club)!;
    const newsfeedPostId = world.nextId('newsfeedPost');
    const match = script.match ? this.findLastMatch(script.match) : undefined;
    const team = world.teamsOf(club).find(({ name }) => name === (script.match ?? script.team));
    const [days = 0, hours = 12, minutes = 0] = script.when ?? [];
    const posted = Math.min(
      match
        ? match.startDate + 3 * HOUR_MS + dice.between(5, 55) * MINUTE_MS
        : daysFromToday(-days, hours, minutes),
      Date.now() - 20 * MINUTE_MS,
    );
    const author = this.findUserId(script.by);
    const media = (script.pictures ?? []).map((caption) => this.findMedia(caption));
    const items = media.length ? media : [undefined];
    const comments = (script.comments ?? []).map((line, index) => {
      const [name = '', comment = ''] = line.split(/: (.*)/s);
      const timestamp = Math.min(
        posted + (index + 1) * dice.between(4, 50) * MINUTE_MS,
        Date.now() - MINUTE_MS,
      );
      return this.createComment(this.findUserId(name), comment, timestamp);
    });
    return {
      edited: Math.max(posted, ...comments.map(({ timestamp }) => timestamp)),
      reactions: this.createReactions(newsfeedPostId, author, script.reactions ?? {}),
      post: {
        unseen: true,
        newsfeedPostId,
        posted,
        deleted: -1,
        posterId: author,
        userAccountId: author,
        addressBookId,
        contactLabelId: team?.teamId ?? -1,
        eventFixtureId: match?.eventFixtureId ?? -1,
        brivelPost: false,
        multiPostCaption: script.text,
        postItems: items.map((clubMedia, index) => ({
          postItemId: world.nextId('postItem'),
          newsfeedPostId,
          caption: index ? (clubMedia?.caption ?? '') : script.text,
          customPracticeId: -1,
          clubMediaId: clubMedia?.clubMediaId ?? -1,
          clubMedia,
          link: '',
          deleted: -1,
          comments: [],
        })),
        comments,
        linkData: script.link,
      },
    };
  }

  private createComment(userAccountId: number, comment: string, timestamp: number): NewsfeedComment {
    return {
      commentId: this.world.nextId('newsfeedComment'),
      userAccountId,
      creatorId: userAccountId,
      comment,
      timestamp,
      postItemId: -1,
      replies: [],
      flaggedAdvertisement: '',
      flaggedInappropriate: '',
      deletorDate: '',
    };
  }

  /** Makes up who has reacted to a post. Nobody reacts twice. */
  private createReactions(
    newsfeedPostId: number,
    author: number,
    counts: Record<number, number>,
  ): UserReaction[] {
    const people = this.world
      .demoMembers(this.club)
      .filter(({ waiting, userAccountId }) => !waiting && userAccountId !== author)
      .map(({ userAccountId }) => ({ userAccountId, place: this.dice.roll() }))
      .sort((one, other) => one.place - other.place);
    return Object.entries(counts).flatMap(([reactionTypeId, count]) =>
      people.splice(0, count).map(({ userAccountId }) => ({
        userAccountId,
        newsfeedPostId,
        postItemId: -1,
        commentId: -1,
        reactionTypeId: Number(reactionTypeId),
      })),
    );
  }

  /** Finds a picture of the club by its caption, or a video by its kind. */
  private findMedia(caption: string) {
    const { dravoVoucherId } = this.world.clubs.get(this.club)!;
    const own = [...mediaOf(this.world).values()].filter((item) => item.dravoVoucherId === dravoVoucherId);
    const fits = own.filter(
      (item) => item.caption === caption || item.originalFileName.startsWith(`${caption}-`),
    );
    const found = fits.find(({ clubMediaId }) => !this.usedMediaIds.has(clubMediaId)) ?? fits[0] ?? own[0];
    this.usedMediaIds.add(found?.clubMediaId ?? 0);
    return found;
  }

  private findLastMatch(team: string): StoredEvent | undefined {
    const teamId = this.world.teamsOf(this.club).find(({ name }) => name === team)?.teamId ?? 0;
    return [...eventsOf(this.world)(this.club).values()]
      .filter(
        ({ eventType, contactLabelIds, homeScore }) =>
          eventType === 'Fixture' && contactLabelIds.includes(teamId) && homeScore !== '',
      )
      .sort((one, other) => other.startDate - one.startDate)[0];
  }

  /**
   * Finds a member by first name, or the manager of a team with "@Women’s 2nds", or anybody with a number such as "#7".
   */
  private findUserId(name: string): number {
    const member = this.findMember(name);
    if (!member) throw new Error(`${this.club} has no ${name}`);
    return member.userAccountId;
  }

  private findMember(name: string) {
    const members = this.world.members(this.club).filter(({ waiting }) => !waiting);
    if (name.startsWith('#')) {
      const adults = members.filter(({ guardianIds }) => !guardianIds.length);
      return adults[Number(name.slice(1)) % adults.length];
    }
    if (name.startsWith('@')) {
      const isTeam = (teamId: number) => this.world.teams.get(teamId)?.name === name.slice(1);
      return members.find(({ roles }) => roles.some(({ teamId, isManager }) => isManager && isTeam(teamId)));
    }
    return members.find(({ userAccountId }) => this.world.accounts.get(userAccountId)?.firstName === name);
  }
}
