import { Pipe, type PipeTransform } from '@angular/core';
import { spaceBeforeSecondWord } from '../data/texts';

/** Adds spaces to a name, such as "Club Settings" for "ClubSettings". */
@Pipe({ name: 'spaceBeforeSecondWord' })
export class SpaceBeforeSecondWordPipe implements PipeTransform {
  readonly transform = spaceBeforeSecondWord;
}
