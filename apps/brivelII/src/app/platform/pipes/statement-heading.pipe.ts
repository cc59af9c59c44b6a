import { inject, Pipe, type PipeTransform } from '@angular/core';
import { capitalise, DateTimeService } from '../data/date-time.service';

/** The month of a payment statement, such as "December 2026". Each statement is created in the month after. */
@Pipe({ name: 'statementHeading', pure: false })
export class StatementHeadingPipe implements PipeTransform {
  private readonly dates = inject(DateTimeService);

  transform(value: number | string | undefined): string {
    if (!value) return '';
    const month = this.dates.fromMillis(Number(value)).minus({ months: 1 });
    return capitalise(this.dates.toFormat(month.toMillis(), 'MMMM yyyy'));
  }
}
