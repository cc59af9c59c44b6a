import { inject, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { VideoService } from '@app/platform/data/video.service';
import { ImageCompressionService } from '@app/shared/data/images/image-compression.service';
import type { TempPostItem } from './post-upload';

const RELEASE_DELAY_MS = 2000;
const VIDEO_PREVIEW_WIDTH = 400;

/** The address of a preview, or the translation key of the reason why there is none. */
type FilePreview = Pick<TempPostItem, 'imageSrc'> | { fault: string };

/** Creates previews of picked files before they are uploaded. */
@Service()
export class PickedMediaService {
  private readonly images = inject(ImageCompressionService);
  private readonly platform = inject(PlatformService);
  private readonly videos = inject(VideoService);

  /** Returns a preview, or the translation key of the reason why the file can't be read. */
  async createPreview(file: Blob): Promise<FilePreview> {
    if (file.type.includes('video')) return this.createVideoPreview(file);

    const smallPicture = await this.images.compress({
      picture: file,
      type: 'image/jpeg',
      quality: 0.8,
      maxSide: 700,
      maxBytes: 200_000,
    });
    const imageSrc = URL.createObjectURL(smallPicture ?? file);
    // Some formats, such as SVG, can't be compressed but can still be displayed.
    const isReadable = !!smallPicture || (await canBeDisplayed(imageSrc));
    if (isReadable) return { imageSrc };

    URL.revokeObjectURL(imageSrc);
    return { fault: 'crop.unreadable' };
  }

  /** Releases the memory of an item's preview. This waits a moment, because a page may still be loading the preview. */
  releasePreview({ imageSrc }: TempPostItem): void {
    if (imageSrc) {
      setTimeout(() => URL.revokeObjectURL(imageSrc), RELEASE_DELAY_MS);
    }
  }

  private async createVideoPreview(file: Blob): Promise<FilePreview> {
    const picture = await this.videos.makeThumbnail(file, VIDEO_PREVIEW_WIDTH).catch(() => undefined);
    if (picture) return { imageSrc: URL.createObjectURL(picture) };
    // In the phone app, videos can be uploaded even if the browser engine can't play them.
    return this.platform.isNative ? {} : { fault: 'upload.unplayable' };
  }
}

/** Some formats, such as SVG, can't be compressed but can still be displayed. */
async function canBeDisplayed(imageUrl: string): Promise<boolean> {
  const image = new Image();
  image.src = imageUrl;
  try {
    await image.decode();
    return true;
  } catch {
    return false;
  }
}
