import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { lightText } from './player-rows';

/** The data of a drill that is needed to find its video. */
export interface Drill {
  oldPracticeCode?: string;
  customPracticeId?: number;
  videoThumbnail?: string | null;
  customType?: string;
  mimeType?: string;
  transcodingStatus?: string;
  baseDir?: string;
  fileName?: string;
  fileType?: string;
}

/** A smaller file isn't a video, but an error message. */
const MIN_VIDEO_BYTES = 1000;
const UPLOAD_TYPE = 'AWSU';
const TRANSCODED_STATUS = '202';
const typesWithPngThumbnail = ['ADUP', 'VMP4', 'CHLK', 'ANIM'];

/** Helpers that several sections of the builder use. */
@Service()
export class VimblyBuilderUtilsService {
  private readonly http = inject(HttpService);

  isCaptain({ roleInTeam = '' }: { roleInTeam?: string }): boolean {
    return roleInTeam.includes('Captain') && !roleInTeam.includes('Vice');
  }

  /** Shows the end of a text in light letters if it is in brackets, such as "(GK)" in "Haddad (GK)". */
  styleSplitIfExtras(text: string): string {
    const bracketIndex = text.indexOf('(');
    if (bracketIndex < 0) return text;
    const name = text.slice(0, bracketIndex);
    const extras = text.slice(bracketIndex);
    return `${name}${lightText(extras)}`;
  }

  async getUrl({ drill }: { drill?: Drill }, isLowQuality = false): Promise<string> {
    return drill ? this.getFile(drill, isLowQuality) : '';
  }

  /** The address of a drill's video, or of its picture if there is no video. */
  async getFile(drill: Drill, isLowQuality = false): Promise<string> {
    const { baseDir = '', fileName = '', fileType = '' } = drill;
    const temporaryUrl = await this.getTemporaryUrl(drill, isLowQuality);
    if (temporaryUrl) return temporaryUrl;

    const folder = Environment.mediaHost + baseDir;
    for (const path of ['/mp4/master/', '/mp4/']) {
      const videoUrl = `${folder}${path}${fileName}.mp4`;
      const isVideo = await this.isLargeEnoughForVideo(videoUrl);
      if (isVideo) return videoUrl;
    }
    const pictureExtension = typesWithPngThumbnail.includes(fileType) ? 'png' : 'gif';
    return `${folder}/thumbs/${fileName}.${pictureExtension}`;
  }

  /** Asks for an address of the video that expires after some time. Returns undefined if there is none. */
  private async getTemporaryUrl(drill: Drill, isLowQuality: boolean): Promise<string | undefined> {
    const { oldPracticeCode = '', customPracticeId = '', videoThumbnail, customType, mimeType } = drill;
    const isUpload = !!customType?.includes(UPLOAD_TYPE);
    const isUploadedVideo = isUpload && !!videoThumbnail && !!mimeType?.includes('video');
    const isTranscoded = !!drill.transcodingStatus?.includes(TRANSCODED_STATUS);
    const hasOptimisedVersions = !!oldPracticeCode || isUploadedVideo || isTranscoded;
    const expiryMinutes = '15';
    const query = new URLSearchParams({
      opc: oldPracticeCode,
      cpId: oldPracticeCode ? '' : String(customPracticeId),
      em: expiryMinutes,
      optimisedVersions: String(hasOptimisedVersions),
    });
    const request = this.http.get<{ expiringUrl?: string; mp4LowExpiringUrl?: string } | null>(
      `/drills/Sketch/GetEmbedableTempUrl.do?${query}`,
    );
    const answer = await firstValueFrom(request).catch(() => undefined);
    if (!answer?.expiringUrl) return undefined;
    return isLowQuality ? answer.mp4LowExpiringUrl : answer.expiringUrl;
  }

  /** Loads only the first bytes, which are enough to check the size. */
  private async isLargeEnoughForVideo(url: string): Promise<boolean> {
    try {
      const response = await fetch(url, { headers: { range: `bytes=0-${MIN_VIDEO_BYTES}` } });
      if (!response.ok) return false;
      const content = await response.arrayBuffer();
      return content.byteLength > MIN_VIDEO_BYTES;
    } catch {
      return false;
    }
  }
}
