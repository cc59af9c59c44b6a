import { inject, Injectable } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { VideoService } from '@app/platform/data/video.service';
import { ImageCompressionService } from '@app/shared/data/images/image-compression.service';
import type { TempPostItem } from './post-upload';

type FilePreview = Pick<TempPostItem, 'imageSrc'> | { fault: string };

/** Creates previews of picked files before they are uploaded. */
@Injectable({ providedIn: 'root' })
export class PickedMediaService {
  private readonly images = inject(ImageCompressionService);
  private readonly platform = inject(PlatformService);
  private readonly videos = inject(VideoService);

  /** Returns a preview, or the translation key of the reason why the file can't be read. */
  async createPreview(file: Blob): Promise<FilePreview> {
    if (file.type.includes('video')) return this.createVideoPreview(file);

    const needs = { type: 'image/jpeg', quality: 0.8, maxSide: 700, maxBytes: 200_000 } as const;
    const small = await this.images.compress({ picture: file, ...needs });
    const imageSrc = URL.createObjectURL(small ?? file);
    if (small || (await canBeDisplayed(imageSrc))) return { imageSrc };

    URL.revokeObjectURL(imageSrc);
    return { fault: 'crop.unreadable' };
  }

  /** Releases the memory of an item's preview. */
  releasePreview({ imageSrc }: TempPostItem): void {
    // Wait a moment, because a page may still be loading the preview.
    if (imageSrc) {
      setTimeout(() => URL.revokeObjectURL(imageSrc), 2000);
    }
  }

  private async createVideoPreview(file: Blob): Promise<FilePreview> {
    const picture = await this.videos.makeThumbnail(file, 400).catch(() => undefined);
    // In the phone app, videos can be uploaded even if the browser engine can't play them.
    if (!picture && !this.platform.isNative) return { fault: 'upload.unplayable' };
    return picture ? { imageSrc: URL.createObjectURL(picture) } : {};
  }
}

/** Some formats, such as SVG, can't be compressed but can still be displayed. */
async function canBeDisplayed(address: string): Promise<boolean> {
  const image = new Image();
  image.src = address;
  return image.decode().then(
    () => true,
    () => false,
  );
}
