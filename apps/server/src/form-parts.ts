import { Refusal, refuseUnless } from './handlers';

const MAX_FIELDS = 100;
/** The boundary is the line that separates the parts of a form. */
const MAX_BOUNDARY_LENGTH = 200;

/**
 * Splits the text of a form into its fields. Returns undefined if there are too many, because they could fill the memory.
 */
export function splitFields(body: Buffer, separator: string): Buffer[] | undefined {
  const fields: Buffer[] = [];
  let start = 0;
  while (fields.length < MAX_FIELDS) {
    const end = body.indexOf(separator, start);
    const isLast = end < 0;
    if (isLast) return [...fields, body.subarray(start)];

    fields.push(body.subarray(start, end));
    start = end + separator.length;
  }
  return undefined;
}

/** Reads a form that contains files. Its first line is the boundary, which stands between all parts of the form. */
export async function parseMultipartForm(body: Buffer): Promise<FormData> {
  const [firstLine = ''] = body.subarray(0, MAX_BOUNDARY_LENGTH).toString().split('\r\n');
  const fields = splitFields(body, firstLine);
  refuseUnless(fields, 'This form has too many fields');
  try {
    const boundary = firstLine.slice('--'.length);
    const headers = { 'content-type': `multipart/form-data; boundary=${boundary}` };
    return await new Response(new Uint8Array(body), { headers }).formData();
  } catch {
    throw new Refusal('This form can’t be read');
  }
}
