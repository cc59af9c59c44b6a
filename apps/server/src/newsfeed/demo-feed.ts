import { HOUR_MS, MINUTE_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import type { NewsfeedComment, PostItem, UserReaction } from '@common/wire/newsfeed';
import { daysFromToday, Dice } from '../demo/tools';
import { eventsOf, type StoredEvent } from '../events/state';
import { mediaOf } from '../shared/media';
import type { Member, World } from '../world';
import type { FeedEntry } from './feed';
import { brannocsPosts, type DemoPost, saltmarshPosts, ternPosts } from './posts';

const demoPosts = { saltmarsh: saltmarshPosts, tern: ternPosts, brannocs: brannocsPosts };

/** Makes up the posts of the demo clubs in the last weeks. */
export function* demoFeed(world: World): Generator<FeedEntry> {
  for (const [club, posts] of Object.entries(demoPosts)) {
    const writer = new DemoFeedWriter(world, club);
    for (const demoPost of posts) {
      yield writer.createEntry(demoPost);
    }
  }
}

/** Finds the people, pictures and matches for the demo posts of a club, and makes up the times and reactions. */
class DemoFeedWriter {
  private readonly dice = new Dice(41);
  private readonly usedMediaIds = new Set<number>();

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {}

  createEntry(demoPost: DemoPost): FeedEntry {
    const newsfeedPostId = this.world.nextId('newsfeedPost');
    const match = demoPost.match ? this.findLastMatch(demoPost.match) : undefined;
    const posted = this.choosePostTime(demoPost, match);
    const authorId = this.findUserId(demoPost.by);
    const media = (demoPost.pictures ?? []).map((caption) => this.findMedia(caption));
    const comments = (demoPost.comments ?? []).map((line, index) => this.createComment(line, index, posted));
    const reactions = this.createReactions(newsfeedPostId, authorId, demoPost.reactions ?? {});
    const teamName = demoPost.match ?? demoPost.team;
    const team = this.world.teamsOf(this.club).find(({ name }) => name === teamName);
    const post: FeedEntry['post'] = {
      unseen: true,
      newsfeedPostId,
      posted,
      deleted: -1,
      posterId: authorId,
      userAccountId: authorId,
      addressBookId: this.world.clubs.get(this.club)!.addressBookId,
      contactLabelId: team?.teamId ?? -1,
      eventFixtureId: match?.eventFixtureId ?? -1,
      brivelPost: false,
      multiPostCaption: demoPost.text,
      postItems: this.createItems(newsfeedPostId, demoPost.text, media),
      comments,
      linkData: demoPost.link,
    };
    const edited = Math.max(posted, ...comments.map(({ timestamp }) => timestamp));
    return { post, reactions, edited };
  }

  /** Posts about a match appear some hours after its start. No post is newer than 20 minutes. */
  private choosePostTime({ when = [0, 12] }: DemoPost, match: StoredEvent | undefined): number {
    const latestTime = Date.now() - 20 * MINUTE_MS;
    if (match) {
      const timeAfterMatch = match.startDate + 3 * HOUR_MS + this.dice.between(5, 55) * MINUTE_MS;
      return Math.min(timeAfterMatch, latestTime);
    }
    const [daysAgo, hour, minute = 0] = when;
    return Math.min(daysFromToday(-daysAgo, hour, minute), latestTime);
  }

  /** Creates an item for each picture, or a single one without a picture. The first item has the text of the post. */
  private createItems(newsfeedPostId: number, text: string, media: (ClubMedia | undefined)[]): PostItem[] {
    const pictures = media.length ? media : [undefined];
    return pictures.map((clubMedia, index) => ({
      postItemId: this.world.nextId('postItem'),
      newsfeedPostId,
      caption: index === 0 ? text : (clubMedia?.caption ?? ''),
      customPracticeId: -1,
      clubMediaId: clubMedia?.clubMediaId ?? -1,
      clubMedia,
      link: '',
      deleted: -1,
      comments: [],
    }));
  }

  /** Creates a comment from a line such as "Bo: Well played!". */
  private createComment(line: string, index: number, posted: number): NewsfeedComment {
    const [name = '', text = ''] = line.split(/: (.*)/s);
    const timeAfterPost = (index + 1) * this.dice.between(4, 50) * MINUTE_MS;
    const timestamp = Math.min(posted + timeAfterPost, Date.now() - MINUTE_MS);
    const userAccountId = this.findUserId(name);
    return {
      commentId: this.world.nextId('newsfeedComment'),
      userAccountId,
      creatorId: userAccountId,
      comment: text,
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
    authorId: number,
    countsByType: Record<number, number>,
  ): UserReaction[] {
    const members = this.world
      .demoMembers(this.club)
      .filter(({ waiting, userAccountId }) => !waiting && userAccountId !== authorId);
    const shuffledMembers = members
      .map(({ userAccountId }) => ({ userAccountId, position: this.dice.roll() }))
      .sort((a, b) => a.position - b.position);
    return Object.entries(countsByType).flatMap(([reactionTypeId, count]) =>
      shuffledMembers.splice(0, count).map(({ userAccountId }) => ({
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
    const clubMedia = [...mediaOf(this.world).values()].filter(
      (media) => media.dravoVoucherId === dravoVoucherId,
    );
    const matchingMedia = clubMedia.filter(
      (media) => media.caption === caption || media.originalFileName.startsWith(`${caption}-`),
    );
    const unusedMedia = matchingMedia.find(({ clubMediaId }) => !this.usedMediaIds.has(clubMediaId));
    const media = unusedMedia ?? matchingMedia[0] ?? clubMedia[0];
    this.usedMediaIds.add(media?.clubMediaId ?? 0);
    return media;
  }

  private findLastMatch(teamName: string): StoredEvent | undefined {
    const team = this.world.teamsOf(this.club).find(({ name }) => name === teamName);
    const playedMatches = [...eventsOf(this.world)(this.club).values()].filter(
      ({ eventType, contactLabelIds, homeScore }) =>
        eventType === 'Fixture' && contactLabelIds.includes(team?.teamId ?? 0) && homeScore !== '',
    );
    const [lastMatch] = playedMatches.sort((a, b) => b.startDate - a.startDate);
    return lastMatch;
  }

  private findUserId(name: string): number {
    // The posts are made up when somebody first looks at them. If their author has left the club by then, another adult
    // takes this place.
    const member = this.findMember(name) ?? this.findMember('#1');
    if (!member) throw new Error(`${this.club} has no members`);
    return member.userAccountId;
  }

  /**
   * Finds the member whom a demo post names: "Noor" is a first name, "@Women’s 2nds" stands for the manager of this team,
   * and "#7" for any adult. The same number always gives the same person.
   */
  private findMember(name: string) {
    const members = this.world.members(this.club).filter(({ waiting }) => !waiting);
    const isAnyAdult = name.startsWith('#');
    if (isAnyAdult) {
      const adults = members.filter(({ guardianIds }) => !guardianIds.length);
      const number = Number(name.slice(1));
      return adults[number % adults.length];
    }

    const isManagerOfTeam = name.startsWith('@');
    if (isManagerOfTeam) {
      const teamName = name.slice(1);
      const managesTeam = ({ teamId, isManager }: Member['roles'][number]) =>
        isManager && this.world.teams.get(teamId)?.name === teamName;
      return members.find(({ roles }) => roles.some(managesTeam));
    }
    return members.find(({ userAccountId }) => this.world.accounts.get(userAccountId)?.firstName === name);
  }
}
