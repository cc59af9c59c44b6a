import { Pipe, type PipeTransform } from '@angular/core';
import { teamShortName } from '../data/person';

@Pipe({ name: 'getInitials' })
export class GetInitialsPipe implements PipeTransform {
  transform(value: string | { initials?: string; name: string }): string {
    return teamShortName(typeof value === 'string' ? { name: value } : value);
  }
}
