import { Pipe, type PipeTransform } from '@angular/core';
import type { Person } from '../data/person';

/** Whether a member has bought what a team asks its players to. */
@Pipe({ name: 'hasTeamRequiredProduct' })
export class HasTeamRequiredProductPipe implements PipeTransform {
  transform(product: { stripeProductId: number } | undefined, member: Partial<Person> | undefined): boolean {
    return !!product && !!member?.checkedMembership?.productIds?.includes(product.stripeProductId);
  }
}
