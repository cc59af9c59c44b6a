import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { catchError, type Observable, throwError } from 'rxjs';

const form = { 'content-type': 'application/x-www-form-urlencoded' };

/** The header with a credential, for requests that must not have it in their address or form. */
const proof = (credential?: string): Record<string, string> =>
  credential ? { authorization: `Bearer ${credential}` } : {};

/**
 * Sends HTTP requests. Most other requests go through the websocket. An address without a host leads to the default
 * server.
 * The pages that end with `.do` return text: JSON, or the word "error".
 */
@Injectable({ providedIn: 'root' })
export class HttpService {
  private readonly http = inject(HttpClient);

  get<T>(address: string, params?: Record<string, string>, credential?: string): Observable<T> {
    return this.http.get<T>(resolve(address), { params, headers: proof(credential) });
  }

  post<T>(address: string, body?: unknown, credential?: string): Observable<T> {
    return this.http.post<T>(resolve(address), body ?? null, { headers: proof(credential) });
  }

  absoluteGet(address: string, responseType: 'text', credential?: string): Observable<string> {
    return this.http.get(resolve(address), { headers: proof(credential), responseType }).pipe(failWithBody);
  }

  absoluteGetText(address: string, credential?: string): Observable<string> {
    return this.absoluteGet(address, 'text', credential);
  }

  /** Posts a form whose values are already escaped. For typed text, use `brivelPostEscape`. */
  brivelPost(address: string, fields: Record<string, string | number | boolean>): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => `${name}=${value}`);
    return this.formPost(address, pairs.join('&'));
  }

  brivelPostEscape(
    address: string,
    fields: Record<string, string | number | boolean>,
    credential?: string,
  ): Observable<string> {
    const pairs = Object.entries(fields).map(([name, value]) => [name, String(value)]);
    return this.formPost(address, String(new URLSearchParams(pairs)), credential);
  }

  formPost(address: string, body: string, credential?: string): Observable<string> {
    const headers = { ...form, ...proof(credential) };
    return this.http.post(resolve(address), body, { headers, responseType: 'text' }).pipe(failWithBody);
  }

  postJsonContent<T>(address: string, record: object): Observable<T> {
    return this.http.post<T>(resolve(address), record);
  }

  postFile<T>(address: string, parts: FormData, credential?: string): Observable<T> {
    return this.http.post<T>(resolve(address), parts, { headers: proof(credential) });
  }

  /** Like `postFile()`, for pages that return text. */
  postFileText(address: string, parts: FormData): Observable<string> {
    return this.http.post(resolve(address), parts, { responseType: 'text' });
  }

  /**
   * Posts an object as JSON. An error is passed on unchanged, so a series of posts can stop at the first one that
   * fails.
   */
  postNoCatch(address: string, record: object): Observable<unknown> {
    return this.http.post(resolve(address), record);
  }

  /**
   * Posts an object and returns text. An error is an `HttpErrorResponse`, whose `error` has the reason. `timeLimit` is
   * in milliseconds.
   */
  postAnyRetType(
    address: string,
    record: object,
    credential?: string,
    timeLimit?: number,
  ): Observable<string> {
    const headers = { ...proof(credential), ...(timeLimit && { timeout: String(timeLimit) }) };
    return this.http.post(resolve(address), record, { headers, responseType: 'text' });
  }
}

function resolve(address: string): string {
  return new URL(address, Environment.webHost).href;
}

/**
 * Replaces an error with the text of the response. Callers recognise a missing file of a club's website by this text.
 */
function failWithBody<T>(reply: Observable<T>): Observable<T> {
  return reply.pipe(
    catchError((failure: HttpErrorResponse) =>
      throwError(() => (typeof failure.error === 'string' ? failure.error : failure.message)),
    ),
  );
}
