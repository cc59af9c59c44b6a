import { Pipe, type PipeTransform } from '@angular/core';
import type { Person } from '../data/person';

/** Whether a member has bought a product that their team requires. */
@Pipe({ name: 'hasTeamRequiredProduct' })
export class HasTeamRequiredProductPipe implements PipeTransform {
  transform(product: { stripeProductId: number } | undefined, member: Partial<Person> | undefined): boolean {
    return !!product && !!member?.checkedMembership?.productIds?.includes(product.stripeProductId);
  }
}
