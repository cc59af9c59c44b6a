import { inject, Injectable } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { unsentPostsFolder as folder } from '@app/session/data/written-here';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** This file is written last. If it exists, all photos of the post are stored, too. */
const record = 'post.json';

export interface PostOnTheWay {
  /** Identifies the request, so that the server creates the post only once. */
  uuid: string;
  club: string;
  post: NewsfeedPost;
  photos: File[];
}

interface Kept extends Omit<PostOnTheWay, 'uuid' | 'photos'> {
  files: { name: string; type: string }[];
}

/** Stores posts on the device while their photos are uploading, because phones may close the page in the meantime. */
@Injectable({ providedIn: 'root' })
export class PostsOnTheWayService {
  private readonly files = inject(DeviceFilesService);
  /** Posts that this window is sending. A lock keeps other windows from sending them, too. */
  private readonly own = new Map<string, { written: Promise<void>; letGo: () => void }>();

  keep(post: PostOnTheWay): void {
    const gone = new Promise<void>((letGo) => {
      this.own.set(post.uuid, { written: this.write(post), letGo });
    });
    void navigator.locks?.request(post.uuid, () => gone);
  }

  /** Deletes the stored copy, once the post has arrived or its author has seen that it failed. */
  async forget(uuid: string): Promise<void> {
    const own = this.own.get(uuid);
    await own?.written;
    await this.files.remove('data', `${folder}/${uuid}`).catch(() => undefined);
    own?.letGo();
    this.own.delete(uuid);
  }

  /**
   * Sends posts that were left by an earlier start of the app, or by a window that has been closed. If a post fails
   * again, its photos stay on the device until the next start, because its draft still needs them.
   */
  async takeUp(goOn: (post: PostOnTheWay) => Promise<boolean>): Promise<void> {
    const found = await this.files.list('data', folder).catch(() => []);
    const others = found.filter(({ name }) => !this.own.has(name));
    await Promise.all(
      others.map(async ({ name: uuid }) => {
        const take = async () => {
          const post = await this.read(uuid).catch(() => undefined);
          if (!post || (await goOn(post))) {
            await this.forget(uuid);
          } else {
            await this.files.remove('data', `${folder}/${uuid}/${record}`);
          }
        };
        await (navigator.locks ? navigator.locks.request(uuid, take) : take());
      }),
    );
  }

  private async write({ uuid, club, post, photos }: PostOnTheWay): Promise<void> {
    const files = photos.map(({ name, type }) => ({ name, type }));
    const kept: Kept = { club, post, files };
    try {
      for (const [at, photo] of photos.entries()) {
        await this.files.write('data', `${folder}/${uuid}/${at}`, photo);
      }
      await this.files.write('data', `${folder}/${uuid}/${record}`, new Blob([JSON.stringify(kept)]));
    } catch (error) {
      console.warn('The photos of a post are not kept', error);
    }
  }

  private async read(uuid: string): Promise<PostOnTheWay | undefined> {
    const text = await (await this.files.read('data', `${folder}/${uuid}/${record}`))?.text();
    if (!text) return undefined;
    const { club, post, files } = JSON.parse(text) as Kept;
    const photos = await Promise.all(
      files.map(async ({ name, type }, at) => {
        const content = await this.files.read('data', `${folder}/${uuid}/${at}`);
        return content && new File([content], name, { type });
      }),
    );
    return photos.every((photo) => photo !== undefined) ? { uuid, club, post, photos } : undefined;
  }
}
