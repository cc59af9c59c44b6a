import { Pipe, type PipeTransform } from '@angular/core';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { map, type Observable } from 'rxjs';

/** The progress of an upload in percent: `upload | uploadProgress | async` */
@Pipe({ name: 'uploadProgress' })
export class UploadProgressPipe implements PipeTransform {
  transform(upload: ClubMediaUpload): Observable<number> {
    return upload.getUploadProgress().pipe(map((fraction) => Math.round(fraction * 100)));
  }
}
