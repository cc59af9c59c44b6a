import { Pipe, type PipeTransform } from '@angular/core';
import { spaceBeforeSecondWord } from '../data/texts';

/** Makes words of a run-together name: "ClubSettings" becomes "Club Settings". */
@Pipe({ name: 'spaceBeforeSecondWord' })
export class SpaceBeforeSecondWordPipe implements PipeTransform {
  readonly transform = spaceBeforeSecondWord;
}
