// Creates a file that describes the requests in `wire/`. The server uses it to check the requests that it receives.
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import ts from 'typescript';

const [, , outputPath, stamp] = process.argv;
const wireFile = 'apps/libs/common/src/wire/wire.ts';
const program = ts.createProgram([wireFile], {
  strict: true,
  noEmit: true,
  types: [],
  lib: ['lib.es5.d.ts'],
});
const checker = program.getTypeChecker();
const { TypeFlags } = ts;

/**
 * The descriptions of all types. A description refers to another one by its index, because a type can contain itself.
 */
const shapes = [];
const shapeIndexes = new Map();

const addShape = (shape) => shapes.push(shape) - 1;
const hasFlag = (type, flags) => (type.flags & flags) !== 0;
const withoutUndefined = (types) => types.filter((type) => !hasFlag(type, TypeFlags.Undefined));

/** Returns the index of a type's description. The type is described if this is the first time. */
function shapeIndexOf(type) {
  const parts = type.isUnion() ? withoutUndefined(type.types) : [];
  if (parts.length === 1) return shapeIndexOf(parts[0]);
  if (shapeIndexes.has(type)) return shapeIndexes.get(type);

  const index = addShape('unknown');
  shapeIndexes.set(type, index);
  shapes[index] = describeType(type);
  return index;
}

function describeType(type) {
  if (hasFlag(type, TypeFlags.Boolean)) return 'boolean';
  if (hasFlag(type, TypeFlags.BooleanLiteral)) return { values: [checker.typeToString(type) === 'true'] };
  if (type.isUnion()) return describeUnion(withoutUndefined(type.types));
  if (type.isStringLiteral() || type.isNumberLiteral()) return { values: [type.value] };
  if (hasFlag(type, TypeFlags.StringLike)) return 'string';
  if (hasFlag(type, TypeFlags.NumberLike)) return 'number';
  if (hasFlag(type, TypeFlags.Null)) return { values: [null] };
  if (hasFlag(type, TypeFlags.Never | TypeFlags.Undefined)) return 'never';
  if (hasFlag(type, TypeFlags.Any | TypeFlags.Unknown | TypeFlags.NonPrimitive)) return 'unknown';
  if (checker.isArrayType(type) || checker.isTupleType(type)) {
    const elementIndexes = checker.getTypeArguments(type).map(shapeIndexOf);
    return { list: addShape({ any: elementIndexes }) };
  }
  if (hasFlag(type, TypeFlags.Object | TypeFlags.Intersection)) return describeObject(type);
  throw new Error(`No shape for ${checker.typeToString(type)}`);
}

function describeObject(type) {
  const fields = checker.getPropertiesOfType(type).map((field) => [field.name, describeField(field)]);
  const description = { fields: Object.fromEntries(fields) };
  // A type such as `Record<string, number>` also allows fields with other names.
  const [indexSignature] = checker.getIndexInfosOfType(type);
  if (indexSignature) {
    description.others = shapeIndexOf(indexSignature.type);
  }
  return description;
}

function describeUnion(parts) {
  const isValue = (type) => hasFlag(type, TypeFlags.Literal | TypeFlags.Null);
  const values = parts.filter(isValue).map((type) => describeType(type).values[0]);
  const otherIndexes = parts.filter((type) => !isValue(type)).map(shapeIndexOf);
  if (!otherIndexes.length) return { values };
  if (!values.length) return { any: otherIndexes };
  return { any: [addShape({ values }), ...otherIndexes] };
}

/** Describes a field. If its type is `any`, `unknown` or contains undefined, the field is optional. */
function describeField(field) {
  const type = checker.getTypeOfSymbol(field);
  const isMarkedAsOptional = (field.flags & ts.SymbolFlags.Optional) !== 0;
  const allowsAnything = hasFlag(type, TypeFlags.Any | TypeFlags.Unknown | TypeFlags.Never);
  const allowsUndefined = type.isUnion() && type.types.some((part) => hasFlag(part, TypeFlags.Undefined));
  const shape = shapeIndexOf(type);
  const isOptional = isMarkedAsOptional || allowsAnything || allowsUndefined;
  return isOptional ? { shape, optional: true } : { shape };
}

const exportedSymbols = checker.getExportsOfModule(
  checker.getSymbolAtLocation(program.getSourceFile(wireFile)),
);
const propertiesOf = (typeName) => {
  const symbol = exportedSymbols.find(({ name }) => name === typeName);
  return checker.getPropertiesOfType(checker.getDeclaredTypeOfSymbol(symbol));
};

const emptyRequest = addShape({ fields: {} });
const requests = {};
for (const method of propertiesOf('Methods')) {
  const request = checker.getPropertyOfType(checker.getTypeOfSymbol(method), 'request');
  if (!request) continue;

  const type = checker.getTypeOfSymbol(request);
  // In `wire/`, the type `object` means that a request has no fields.
  const hasNoFields = hasFlag(type, TypeFlags.NonPrimitive);
  requests[method.name] = hasNoFields ? emptyRequest : shapeIndexOf(type);
}
const forms = {};
for (const form of propertiesOf('Forms')) {
  forms[form.name] = shapeIndexOf(checker.getTypeOfSymbol(form));
}

// Write to a temporary file first, because another process may be reading the old one.
const temporaryPath = `${outputPath}.${process.pid}`;
mkdirSync(dirname(outputPath), { recursive: true });
writeFileSync(temporaryPath, JSON.stringify({ stamp, requests, forms, shapes }));
renameSync(temporaryPath, outputPath);
