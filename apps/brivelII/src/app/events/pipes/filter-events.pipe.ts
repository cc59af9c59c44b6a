import { Pipe, type PipeTransform } from '@angular/core';
import type { EventFixture } from '@common/wire/events';
import { type CalendarFilter, filterEvents, type PaddingRow } from '../data/calendar-filter';

/** The rows of a calendar that the person's filter shows. */
@Pipe({ name: 'filterEvents' })
export class FilterEventsPipe implements PipeTransform {
  transform<Row extends EventFixture | PaddingRow>(
    rows: readonly Row[] | null | undefined,
    filter?: CalendarFilter,
  ): Row[] {
    return filterEvents(rows, filter);
  }
}
