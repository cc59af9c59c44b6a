import { inject, Pipe, type PipeTransform } from '@angular/core';
import { DataDirectoryService } from '../data/data-directory.service';

/**
 * The URL of a file on the device. The pipe isn't pure, because a phone's folder is only known some time after the
 * start.
 */
@Pipe({ name: 'dataDir', pure: false })
export class DataDirPipe implements PipeTransform {
  private readonly directory = inject(DataDirectoryService);

  transform(path: string | undefined): string {
    return this.directory.fileUrl(path ?? '');
  }
}
