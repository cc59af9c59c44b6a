import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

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
const typesWithPngThumbnail = ['ADUP', 'VMP4', 'CHLK', 'ANIM'];

/** Helpers that several sections of the builder use. */
@Injectable({ providedIn: 'root' })
export class VimblyBuilderUtilsService {
  private readonly http = inject(HttpService);

  isCaptain({ roleInTeam = '' }: { roleInTeam?: string }): boolean {
    return roleInTeam.includes('Captain') && !roleInTeam.includes('Vice');
  }

  /** Puts the part in brackets in light letters, as in "Haddad (GK)". */
  styleSplitIfExtras(text: string): string {
    const at = text.indexOf('(');
    return at < 0 ? text : `${text.slice(0, at)}[weight 300]${text.slice(at)}[/weight]`;
  }

  async getUrl({ drill }: { drill?: Drill }, isLow = false): Promise<string> {
    return drill ? this.getFile(drill, isLow) : '';
  }

  /** The address of a drill's video, or of its picture if there is no video. */
  async getFile(drill: Drill, isLow = false): Promise<string> {
    const { baseDir = '', fileName = '', fileType = '' } = drill;
    const embedded = await this.getTemporaryUrl(drill, isLow);
    if (embedded) return embedded;

    const folder = Environment.mediaHost + baseDir;
    for (const path of ['/mp4/master/', '/mp4/']) {
      const address = `${folder}${path}${fileName}.mp4`;
      if (await this.isVideoFile(address)) return address;
    }
    return `${folder}/thumbs/${fileName}${typesWithPngThumbnail.includes(fileType) ? '.png' : '.gif'}`;
  }

  private async getTemporaryUrl(drill: Drill, isLow: boolean): Promise<string | undefined> {
    const { oldPracticeCode = '', customPracticeId = '', videoThumbnail, customType, mimeType } = drill;
    const isOptimised =
      !!oldPracticeCode ||
      (!!videoThumbnail && !!customType?.includes('AWSU') && !!mimeType?.includes('video')) ||
      !!drill.transcodingStatus?.includes('202');
    const query = new URLSearchParams({
      opc: oldPracticeCode,
      cpId: oldPracticeCode ? '' : String(customPracticeId),
      em: '15',
      optimisedVersions: String(isOptimised),
    });
    const address = `/drills/Sketch/GetEmbedableTempUrl.do?${query}`;
    const asked = this.http.get<{ expiringUrl?: string; mp4LowExpiringUrl?: string } | null>(address);
    const answer = await firstValueFrom(asked).catch(() => undefined);
    return answer?.expiringUrl && (isLow ? answer.mp4LowExpiringUrl : answer.expiringUrl);
  }

  /** Loads only the first bytes, which are enough to check the size. */
  private async isVideoFile(address: string): Promise<boolean> {
    try {
      const answer = await fetch(address, { headers: { range: `bytes=0-${MIN_VIDEO_BYTES}` } });
      return answer.ok && (await answer.arrayBuffer()).byteLength > MIN_VIDEO_BYTES;
    } catch {
      return false;
    }
  }
}
