import { inject, Injectable } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { VideoService } from '@app/platform/data/video.service';
import { ImageCompressionService } from '@app/shared/data/images/image-compression.service';
import type { TempPostItem } from './post-upload';

type Look = Pick<TempPostItem, 'imageSrc'> | { fault: string };

/** Looks into picked files, so that people see them before they are sent. */
@Injectable({ providedIn: 'root' })
export class PickedMediaService {
  private readonly images = inject(ImageCompressionService);
  private readonly platform = inject(PlatformService);
  private readonly videos = inject(VideoService);

  /** A small picture of the file, or the text that says why it can't be read. */
  async look(file: Blob): Promise<Look> {
    if (file.type.includes('video')) return this.lookAtVideo(file);

    const needs = { type: 'image/jpeg', quality: 0.8, longest: 700, target: 200_000 } as const;
    const small = await this.images.compress({ picture: file, ...needs });
    const imageSrc = URL.createObjectURL(small ?? file);
    if (small || (await isShown(imageSrc))) return { imageSrc };

    URL.revokeObjectURL(imageSrc);
    return { fault: 'crop.unreadable' };
  }

  /** The item shows something else from now on, or is gone. */
  forget({ imageSrc }: TempPostItem): void {
    // A page may be about to load it.
    if (imageSrc) {
      setTimeout(() => URL.revokeObjectURL(imageSrc), 2000);
    }
  }

  private async lookAtVideo(file: Blob): Promise<Look> {
    const picture = await this.videos.makeThumbnail(file, 400).catch(() => undefined);
    // A phone uploads films that its browser can't play.
    if (!picture && !this.platform.isNative) return { fault: 'upload.unplayable' };
    return picture ? { imageSrc: URL.createObjectURL(picture) } : {};
  }
}

/** Some pictures, such as drawings, are read by the page only. */
async function isShown(address: string): Promise<boolean> {
  const image = new Image();
  image.src = address;
  return image.decode().then(
    () => true,
    () => false,
  );
}
