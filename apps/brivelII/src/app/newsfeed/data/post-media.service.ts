import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import { FeedPostsService } from './feed-posts.service';
import { isValidId } from './newsfeed-posts';

/** How long to wait for the data of a picture or video. If it doesn't arrive, the next refresh asks again. */
const SKETCH_TIMEOUT_MS = 10_000;

/** Loads the pictures and videos that the server has only sent as ids. */
@Service()
export class PostMediaService {
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly feedPosts = inject(FeedPostsService);

  /** The pictures and videos that were missing in posts, and that were already looked for in the media library. */
  private readonly searchedMediaIds = this.clubs.createClubState<ReadonlySet<number>>();
  private readonly fetchPostSketchIds = new Set<number>();

  constructor() {
    this.feedPosts.merged.subscribe((posts) => this.fetchPostItemsData(posts));
  }

  /** Loads the pictures and videos that the server has only sent as ids. */
  private fetchPostItemsData(posts: NewsfeedPost[]): void {
    const items = posts.flatMap(({ postItems }) => postItems);
    this.fetchMissingSketches(items);
    const missingMediaIds = items.flatMap(({ clubMediaId, clubMedia }) =>
      isValidId(clubMediaId) && !clubMedia ? [clubMediaId] : [],
    );
    if (missingMediaIds.length) {
      runInBackground(this.sortMissingClubMedia(missingMediaIds), 'The newsfeed');
    }
  }

  private fetchMissingSketches(items: PostItem[]): void {
    for (const { customPracticeId, sketchData } of items) {
      const isMissing = isValidId(customPracticeId) && !sketchData;
      const isRequested = this.fetchPostSketchIds.has(customPracticeId);
      if (isMissing && !isRequested) {
        runInBackground(this.fetchSketch(customPracticeId), 'The newsfeed');
      }
    }
  }

  private async fetchSketch(customPracticeId: number): Promise<void> {
    this.fetchPostSketchIds.add(customPracticeId);
    try {
      const { sketch: sketchData } = await this.socket.request(
        'getCustomPracticeJson',
        { customPracticeId, objectData: {} },
        { timeLimit: SKETCH_TIMEOUT_MS },
      );
      // If the server has no data, leave the post as it is. A changed post would request the data again, without end.
      if (!sketchData) return;

      await this.updatePostItems((item) =>
        item.customPracticeId === customPracticeId ? { ...item, sketchData } : item,
      );
    } finally {
      this.fetchPostSketchIds.delete(customPracticeId);
    }
  }

  /** The server usually sends media with a post. If some are missing, this looks for them in the media library. */
  private async sortMissingClubMedia(missingIds: number[]): Promise<void> {
    const searchedIds = this.searchedMediaIds.value ?? new Set<number>();
    const wereSearched = missingIds.every((id) => searchedIds.has(id));
    if (wereSearched) return;

    this.searchedMediaIds.next(new Set([...searchedIds, ...missingIds]));
    const library = await this.clubMedia.refreshMedia();
    const mediaById = new Map(library.clubMedia.map((media) => [media.clubMediaId, media]));
    await this.updatePostItems((item) => {
      const foundMedia = item.clubMedia ? undefined : mediaById.get(item.clubMediaId ?? 0);
      return foundMedia ? { ...item, clubMedia: foundMedia } : item;
    });
  }

  /** Changes the items of all posts. `updateItem` returns the same item if it stays as it is. */
  private async updatePostItems(updateItem: (item: PostItem) => PostItem): Promise<void> {
    const changedPosts = this.feedPosts.posts.flatMap((post) => {
      const postItems = post.postItems.map(updateItem);
      const hasChanged = postItems.some((item, index) => item !== post.postItems[index]);
      return hasChanged ? [{ ...post, postItems }] : [];
    });
    if (changedPosts.length) {
      await this.feedPosts.mergeNew(changedPosts, { keepOldPosts: true });
    }
  }
}
