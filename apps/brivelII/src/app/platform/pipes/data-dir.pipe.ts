import { inject, Pipe, type PipeTransform } from '@angular/core';
import { DataDirectoryService } from '../data/data-directory.service';

/** The address of a file that the device keeps. Not pure, since a phone tells its folder only after the start. */
@Pipe({ name: 'dataDir', pure: false })
export class DataDirPipe implements PipeTransform {
  private readonly directory = inject(DataDirectoryService);

  transform(path: string | undefined): string {
    return this.directory.addressOf(path ?? '');
  }
}
