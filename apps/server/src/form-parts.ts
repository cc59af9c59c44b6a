import { Refusal, refuseUnless } from './handlers';

/** The most fields that a form may have. */
const MAX_FIELDS = 100;
/** The longest line between two parts of a form. */
const MAX_BOUNDARY_LENGTH = 200;

/**
 * Splits a form into its fields. Returns undefined if there are too many, because parsed fields need far more memory
 * than the text.
 */
export function splitFields(body: Buffer, separator: string): Buffer[] | undefined {
  const fields: Buffer[] = [];
  let from = 0;
  for (let at = 0; at >= 0; from = at + separator.length) {
    if (fields.length === MAX_FIELDS) return undefined;
    at = body.indexOf(separator, from);
    fields.push(body.subarray(from, at < 0 ? undefined : at));
  }
  return fields;
}

/** Parses a form with files. Its first line is the boundary between its parts. */
export async function parseMultipartForm(body: Buffer): Promise<FormData> {
  const line = body.subarray(0, MAX_BOUNDARY_LENGTH).toString().split('\r\n')[0]!;
  refuseUnless(splitFields(body, line), 'This form has too many fields');
  try {
    const headers = { 'content-type': `multipart/form-data; boundary=${line.slice(2)}` };
    return await new Response(new Uint8Array(body), { headers }).formData();
  } catch {
    throw new Refusal('This form can’t be read');
  }
}
