import { inject, Injectable } from '@angular/core';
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

/** How long to wait for the server to confirm that it has started, in milliseconds. */
const CONFIRMATION_TIMEOUT_MS = 30_000;
const CHECK_INTERVAL_MS = 20_000;
/** If a video takes longer than this, the server has lost it. */
const MAX_GENERATION_MS = 15 * MINUTE_MS;

/** The template for the post's current format. */
export const templateIdOf = ({ format, reelTemplateId, postTemplateId }: VimblyPost) =>
  format === 'Reel' && reelTemplateId ? reelTemplateId : postTemplateId;

/** Has the server generate the pictures and videos of posts. */
@Injectable({ providedIn: 'root' })
export class RenderingService {
  private readonly clubs = inject(ClubService);
  private readonly language = inject(LanguageService);
  private readonly wss = inject(WebsocketService);
  private readonly posts = inject(VimblyPostsService);
  private readonly progress = inject(VimblyProgressService);
  private readonly renderer = inject(RenderModificationsService);

  /** The timers that check the progress, by the ids of the posts. */
  private readonly progressTimers = new Map<number, ReturnType<typeof setInterval>>();
  /** When the server last reported a finished post, by the posts' ids. */
  private readonly finishedAt = new Map<number, number>();

  constructor() {
    this.wss
      .pushes('vimblyGenerate', { everyClub: true })
      .subscribe(({ vimblyPost }) => vimblyPost && this.finishedAt.set(vimblyPost.vimblyPostId, Date.now()));
  }

  /** Creates a new thumbnail and returns the post with it. */
  createThumbnail(post: VimblyPost, club: ClubRecord, time = post.imageTimeoffset): Promise<VimblyPost> {
    const fields = { ...this.createRequestFields(post, club), output_format: 'png' as const };
    const request = new RenderRequest({ ...fields, snapshot_time: `${time} s`, max_width: 160 });
    const ofPost = this.posts.getClubCode(post);
    return this.posts.makeVimblyPostThumbnail(request, 'image/png', post.vimblyPostId, ofPost);
  }

  /** Starts generating and returns when the server has confirmed it. The push "vimblyGenerate" reports the result. */
  async generate(
    post: VimblyPost,
    club: ClubRecord,
    title: string,
    time = post.imageTimeoffset,
    max_width = 1080,
  ): Promise<VimblyPost> {
    const isVideo = post.playMode === 'play';
    const asked = Date.now();
    const request = new RenderRequest({
      ...this.createRequestFields(post, club),
      output_format: isVideo ? 'mp4' : 'png',
      max_width,
      snapshot_time: `${time} s`,
    });
    const { vimblyPost } = await this.wss.request(
      'vimblyGenerate',
      {
        vimblyPostId: post.vimblyPostId,
        renderRequest: request,
        mimeType: isVideo ? 'video/mp4' : 'image/png',
        title,
      },
      { club: this.posts.getClubCode(post), timeLimit: CONFIRMATION_TIMEOUT_MS },
    );
    this.trackProgress(vimblyPost, asked);
    return vimblyPost;
  }

  /**
   * Tracks a post until it is generated. The push with the result may get lost, so the list of posts is checked
   * regularly.
   */
  trackProgress(post: VimblyPost, requestedAt = Date.now()): void {
    const { vimblyPostId, userAccountId, dravoVoucherId, generatedClubMediaId } = post;
    // The confirmation was delayed, and the post is already finished.
    if ((this.finishedAt.get(vimblyPostId) ?? 0) > requestedAt) return;

    this.posts.updateInLists(post);
    this.progress.incrementProgress(vimblyPostId);
    const begun = Date.now();
    // Stop tracking the previous version of the post.
    clearInterval(this.progressTimers.get(vimblyPostId));
    const looking = setInterval(async () => {
      if (!this.progress.isGenerating(vimblyPostId)) return clearInterval(looking);
      if (this.clubs.getCurrentClub().dravoVoucherId !== dravoVoucherId) return;
      if (!(await this.posts.findVimblyPosts(userAccountId, dravoVoucherId))) return;

      const list = await firstDefinedValue(this.posts.allSocialPostsSub(userAccountId, dravoVoucherId));
      const vimblyPost = list.find((post) => post.vimblyPostId === vimblyPostId);
      // The post was deleted in the meantime.
      if (!vimblyPost) {
        this.progress.decreaseProgress(vimblyPostId);
      }
      const isAtWork = vimblyPost?.status === 'Generating' && Date.now() - begun < MAX_GENERATION_MS;
      if (!vimblyPost || isAtWork || !this.progress.isGenerating(vimblyPostId)) return;

      this.progress.decreaseProgress(vimblyPostId);
      const isMade = vimblyPost.generatedClubMediaId !== generatedClubMediaId;
      const error = isMade ? undefined : this.language.text('Vimbly.builder.notMade.reason');
      this.progress.missedResults.next({ vimblyPost, error });
    }, CHECK_INTERVAL_MS);
    this.progressTimers.set(vimblyPostId, looking);
  }

  private createRequestFields(
    post: VimblyPost,
    club: ClubRecord,
  ): Pick<RenderFields, 'template_id' | 'modifications'> {
    const modifications = {
      ...this.renderer.buildModifications(post, club, false),
      output_format: undefined,
    };
    return { template_id: templateIdOf(post), modifications };
  }
}
