import { Pipe, type PipeTransform } from '@angular/core';

/** The short name of a team: its own initials, or the capitals and numbers of its name ("Under 12 Otters" is "U12O", "Alevín B" is "AB"). */
@Pipe({ name: 'getInitials' })
export class GetInitialsPipe implements PipeTransform {
  transform(value: string | { initials?: string; name: string }): string {
    if (typeof value !== 'string') return value.initials || this.transform(value.name);
    return value.replace(/\p{Ll}\p{M}*| /gu, '');
  }
}
