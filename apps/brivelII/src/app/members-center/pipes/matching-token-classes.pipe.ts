import { Pipe, type PipeTransform } from '@angular/core';
import { isKeyword } from '@app/payments/invoices/data/member-search';

/**
 * The CSS classes for a search field with these tags, as in `searchList | matchingTokenClasses`. Keywords always come
 * before other text.
 */
@Pipe({ name: 'matchingTokenClasses' })
export class MatchingTokenClassesPipe implements PipeTransform {
  transform(tags: readonly string[] = []): string {
    const hasOnlyKeywords = tags.every(isKeyword);
    if (hasOnlyKeywords) return '';
    const hasKeywords = tags.some(isKeyword);
    if (!hasKeywords) return 'allphrases';

    const isPhrase = (index: number) => {
      const tag = tags.at(index);
      return tag !== undefined && !isKeyword(tag);
    };
    const lastClass = isPhrase(-1) ? 'lastIsPhrase ' : '';
    const secondLastClass = isPhrase(-2) ? 'secondLastIsPhrase ' : '';
    return lastClass + secondLastClass;
  }
}
