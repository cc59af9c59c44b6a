import { Pipe, type PipeTransform } from '@angular/core';

/** The short name of a team: its own initials, or the capitals and numbers of its name ("Under 12 Otters" is "U12O"). */
@Pipe({ name: 'getInitials' })
export class GetInitialsPipe implements PipeTransform {
  transform(value: string | { initials?: string; name: string }): string {
    if (typeof value === 'string') return value.replace(/[a-z ]/g, '');
    return value.initials || value.name.replace(/[a-z ]/g, '');
  }
}
