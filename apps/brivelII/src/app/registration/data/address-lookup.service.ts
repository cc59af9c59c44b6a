import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { catchError, map, type Observable, of } from 'rxjs';

export interface FoundAddress {
  line_1: string;
  line_2: string;
  town_or_city: string;
  county: string;
  country: string;
  formatted_address: string[];
}

/** Finds the addresses of a British postcode. */
@Injectable({ providedIn: 'root' })
export class AddressLookupService {
  // Our credentials are none of its business.
  private readonly http = inject(HttpClient);

  readonly isOn = !!Environment.addressLookup;

  /** Nothing when the service fails; an empty list for a postcode that isn't known. */
  find(postcode: string): Observable<FoundAddress[] | undefined> {
    const address = `${Environment.addressLookup}/find/${encodeURIComponent(postcode)}`;
    const params = { 'api-key': Environment.getAddressApiKey, expand: 'true' };
    return this.http.get<{ addresses: FoundAddress[] }>(address, { params }).pipe(
      map(({ addresses }) => addresses),
      catchError(({ status }: { status?: number }) => of(status === 404 || status === 400 ? [] : undefined)),
    );
  }
}

/** A postcode as it is looked up; nothing while it is too short or too long for one. */
export function lookedUp(typed: string): string | undefined {
  const postcode = typed.trim().replace(' ', '');
  return postcode.length > 4 && postcode.length < 8 ? postcode : undefined;
}
