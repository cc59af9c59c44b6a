import { Pipe, type PipeTransform } from '@angular/core';
import { siteMediaFile } from '../data/texts';

@Pipe({ name: 'siteMediaFile' })
export class SiteMediaFilePipe implements PipeTransform {
  readonly transform = siteMediaFile;
}
