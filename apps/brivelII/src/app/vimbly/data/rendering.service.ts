import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { firstDefinedValue } from '@common/loadable';
import { MINUTE_MS } from '@common/time';
import type { ClubRecord } from '@common/wire/session';
import type { RenderFields, VimblyPost } from '@common/wire/vimbly';
import { RenderModificationsService } from './render-modifications.service';
import { RenderRequest } from './render-request';
import { VimblyPostsService } from './vimbly-posts.service';
import { VimblyProgressService } from './vimbly-progress.service';

/** How long to wait for the server to confirm that it has started. */
const CONFIRMATION_TIMEOUT_MS = 30_000;
/** How often the list of posts is checked for the result. */
const CHECK_INTERVAL_MS = 20_000;
const THUMBNAIL_WIDTH = 160;
/** If a video takes longer than this, the server has lost it. */
const MAX_GENERATION_MS = 15 * MINUTE_MS;

/** The id of the template for the post's current format. */
export const templateIdOf = ({ format, reelTemplateId, postTemplateId }: VimblyPost) =>
  format === 'Reel' && reelTemplateId ? reelTemplateId : postTemplateId;

/** Has the server generate the pictures and videos of posts. */
@Service()
export class RenderingService {
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly socket = inject(WebsocketService);
  private readonly posts = inject(VimblyPostsService);
  private readonly progress = inject(VimblyProgressService);
  private readonly renderer = inject(RenderModificationsService);

  /** The timers that check the progress, by the ids of the posts. */
  private readonly progressTimers = new Map<number, ReturnType<typeof setInterval>>();
  /** For the id of each post, the time at which the server last reported that the post is finished. */
  private readonly finishedAt = new Map<number, number>();

  constructor() {
    this.socket.pushes('vimblyGenerate', { everyClub: true }).subscribe(({ vimblyPost }) => {
      if (vimblyPost) {
        this.finishedAt.set(vimblyPost.vimblyPostId, Date.now());
      }
    });
  }

  /** Creates a new thumbnail and returns the post with it. */
  createThumbnail(post: VimblyPost, club: ClubRecord, time = post.imageTimeoffset): Promise<VimblyPost> {
    const request = new RenderRequest({
      ...this.createRequestFields(post, club),
      output_format: 'png',
      snapshot_time: `${time} s`,
      max_width: THUMBNAIL_WIDTH,
    });
    const clubOfPost = this.posts.getClubCode(post);
    return this.posts.makeVimblyPostThumbnail(request, 'image/png', post.vimblyPostId, clubOfPost);
  }

  /**
   * Asks the server to generate an image or video, and waits until the server has started. The push "vimblyGenerate"
   * reports the result later.
   */
  async generate(
    post: VimblyPost,
    club: ClubRecord,
    title: string,
    time = post.imageTimeoffset,
    maxWidth = 1080,
  ): Promise<VimblyPost> {
    const isVideo = post.playMode === 'play';
    const requestedAt = Date.now();
    const renderRequest = new RenderRequest({
      ...this.createRequestFields(post, club),
      output_format: isVideo ? 'mp4' : 'png',
      max_width: maxWidth,
      snapshot_time: `${time} s`,
    });
    const mimeType = isVideo ? 'video/mp4' : 'image/png';
    const { vimblyPost } = await this.socket.request(
      'vimblyGenerate',
      { vimblyPostId: post.vimblyPostId, renderRequest, mimeType, title },
      { club: this.posts.getClubCode(post), timeLimit: CONFIRMATION_TIMEOUT_MS },
    );
    this.trackProgress(vimblyPost, requestedAt);
    return vimblyPost;
  }

  /**
   * Tracks a post until it is generated. The push with the result may get lost, so the list of posts is checked
   * regularly.
   */
  trackProgress(post: VimblyPost, requestedAt = Date.now()): void {
    const { vimblyPostId } = post;
    // If the confirmation was delayed, the post may already be finished.
    const isAlreadyFinished = (this.finishedAt.get(vimblyPostId) ?? 0) > requestedAt;
    if (isAlreadyFinished) return;

    this.posts.updateInLists(post);
    this.progress.incrementProgress(vimblyPostId);
    const startedAt = Date.now();
    // Stop tracking the previous version of the post.
    clearInterval(this.progressTimers.get(vimblyPostId));
    const timer = setInterval(() => {
      if (this.progress.isGenerating(vimblyPostId)) {
        void this.checkProgress(post, startedAt);
      } else {
        clearInterval(timer);
      }
    }, CHECK_INTERVAL_MS);
    this.progressTimers.set(vimblyPostId, timer);
  }

  /**
   * Looks for the result in the list of posts. Tracking ends when the result is there, or when the server takes too
   * long.
   */
  private async checkProgress(post: VimblyPost, startedAt: number): Promise<void> {
    const { vimblyPostId, userAccountId, dravoVoucherId } = post;
    const isOfCurrentClub = this.clubs.getCurrentClub().dravoVoucherId === dravoVoucherId;
    if (!isOfCurrentClub) return;
    const isListLoaded = await this.posts.findVimblyPosts(userAccountId, dravoVoucherId);
    if (!isListLoaded) return;

    const posts = await firstDefinedValue(this.posts.allSocialPostsSub(userAccountId, dravoVoucherId));
    const latestPost = posts.find((listedPost) => listedPost.vimblyPostId === vimblyPostId);
    const isOverdue = Date.now() - startedAt >= MAX_GENERATION_MS;
    const mustWait = latestPost?.status === 'Generating' && !isOverdue;
    if (mustWait || !this.progress.isGenerating(vimblyPostId)) return;

    this.progress.decreaseProgress(vimblyPostId);
    const isDeleted = !latestPost;
    if (!isDeleted) {
      this.reportMissedResult(post, latestPost);
    }
  }

  /** Reports a result whose push was lost. If the post has no new image or video, generating has failed. */
  private reportMissedResult(previousPost: VimblyPost, latestPost: VimblyPost): void {
    const hasFailed = latestPost.generatedClubMediaId === previousPost.generatedClubMediaId;
    const error = hasFailed ? this.language.text('Vimbly.builder.notMade.reason') : undefined;
    this.progress.missedResults.next({ vimblyPost: latestPost, error });
  }

  private createRequestFields(
    post: VimblyPost,
    club: ClubRecord,
  ): Pick<RenderFields, 'template_id' | 'modifications'> {
    const modifications = {
      ...this.renderer.buildModifications(post, club),
      output_format: undefined,
    };
    return { template_id: templateIdOf(post), modifications };
  }
}
