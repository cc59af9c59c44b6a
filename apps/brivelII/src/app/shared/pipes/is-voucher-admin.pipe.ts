import { inject, Pipe, type PipeTransform } from '@angular/core';
import { IsVoucherAdminService, type MaybeAdmin } from '../data/is-voucher-admin.service';

@Pipe({ name: 'isVoucherAdmin' })
export class IsVoucherAdminPipe implements PipeTransform {
  private readonly admins = inject(IsVoucherAdminService);

  transform(contact: MaybeAdmin | null | undefined): boolean {
    return this.admins.isVoucherAdmin(contact);
  }
}
