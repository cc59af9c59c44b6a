import { Pipe, type PipeTransform } from '@angular/core';
import { isKeyword } from '../data/member-search';

/**
 * The CSS classes for a search field with these tags, as in `searchList | matchingTokenClasses`. Keywords always come
 * before other text.
 */
@Pipe({ name: 'matchingTokenClasses' })
export class MatchingTokenClassesPipe implements PipeTransform {
  transform(tokens: readonly string[] = []): string {
    if (!tokens.length || tokens.every(isKeyword)) return '';
    if (!tokens.some(isKeyword)) return 'allphrases';
    const isPhrase = (at: number) => {
      const token = tokens.at(at);
      return token !== undefined && !isKeyword(token);
    };
    return `${isPhrase(-1) ? 'lastIsPhrase ' : ''}${isPhrase(-2) ? 'secondLastIsPhrase ' : ''}`;
  }
}
