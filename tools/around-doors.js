// A lint rule for the server. Only a door may turn an id from a request into a record, because it checks the person's
// rights (see docs/architecture.md). The rule finds code that converts such an id into a number or text, that searches
// all stored records for it, or that changes a record which was only opened with the right 'see'.
const loose = ['Number', 'String', 'parseInt', 'parseFloat', 'BigInt'];
const changes = ['push', 'unshift', 'pop', 'shift', 'splice', 'sort', 'reverse', 'fill'];
const orders = ['filter', 'sort', 'toSorted', 'slice', 'reverse', 'toReversed'];
const looks = ['find', 'findIndex', 'findLast', 'filter', 'some', 'every', 'flatMap', 'map', 'forEach'];

const narrow = 'Narrow this to what the person may see before you look for what they named, or use a door.';
/** TypeScript's internal flag for readonly fields of a mapped type. */
const READONLY = 8;

export default {
  create(context) {
    const { sourceCode } = context;
    const services = sourceCode.parserServices;
    const checker = services.program.getTypeChecker();

    const isNamed = (node) => names(services.getTypeAtLocation(node));
    const names = (type) =>
      type.isUnionOrIntersection()
        ? type.types.some(names)
        : type.symbol?.name === 'UntrustedId' ||
          (checker.isArrayType(type) && checker.getTypeArguments(type).some(names));
    const check = (node, value) => {
      if (isNamed(value))
        context.report({ node, message: 'Only a door makes a number of an id in a request.' });
    };

    /** Whether a record was opened with the right 'see'. All fields of such a record are readonly. */
    const isSeen = (node) => {
      const fields = node ? checker.getPropertiesOfType(services.getTypeAtLocation(node)) : [];
      return fields.length > 0 && fields.every(({ links }) => links?.checkFlags & READONLY);
    };

    /** If the node is the name of a constant, returns the expression that the constant stands for. */
    const meant = (node) => {
      if (node.type !== 'Identifier') return node;
      let scope = sourceCode.getScope(node);
      while (scope && !scope.set.has(node.name)) scope = scope.upper;
      const [definition] = scope?.set.get(node.name)?.defs ?? [];
      const { id, init } = definition?.type === 'Variable' ? definition.node : {};
      return id?.type === 'Identifier' && init ? init : node;
    };
    /** Whether an expression contains all values of a map. Such a list was never reduced to what the person may see. */
    const isAll = (node) => {
      const { type, elements, callee, arguments: given } = meant(node);
      if (type === 'ArrayExpression')
        return elements.some((one) => one?.type === 'SpreadElement' && isOfMap(one.argument));
      if (type !== 'CallExpression') return false;
      const { object, property } = callee;
      if (object?.name === 'Array') return isOfMap(given[0]);
      if (orders.includes(property?.name)) return isAll(object) && !given.some(knowsWhoAsks);
      const made = meant(callee);
      return made.type === 'ArrowFunctionExpression' && isAll(made.body);
    };
    /**
     * Whether a condition depends on the person who sends the request. If it only depends on the record, it gives
     * everybody the same result and protects nothing.
     */
    const knowsWhoAsks = (node) => {
      const made = meant(node);
      if (!made.type.includes('Function')) return made.type === 'CallExpression';
      return sourceCode
        .getScope(made)
        .through.some(({ resolved }) => resolved && !['module', 'global'].includes(resolved.scope.type));
    };
    const isOfMap = (node) => /^Map(Iterator)?$/.test(services.getTypeAtLocation(node).symbol?.name);

    /**
     * Whether the code compares ids from a request, directly or in a function that it calls. `calls` is the number of
     * nested calls to follow.
     */
    const picks = (node, calls = Infinity, seen = new Set()) => {
      if (seen.has(node)) return false;
      seen.add(node);
      if (node.type === 'Identifier') {
        if (['matchesId', 'matchesAnyId'].includes(node.name)) return true;
        const made = meant(node);
        const isPredicate =
          made.type === 'ArrowFunctionExpression' ||
          (made.type === 'CallExpression' && made.callee.name === 'matchesAnyId');
        return made !== node && isPredicate && calls > 0 && picks(made, calls - 1, seen);
      }
      return sourceCode.visitorKeys[node.type].some((key) =>
        [node[key]].flat().some((child) => child && picks(child, calls, seen)),
      );
    };

    return {
      UnaryExpression: (node) => ['+', '-', '~'].includes(node.operator) && check(node, node.argument),
      TemplateLiteral: (node) => node.expressions.forEach((one) => check(one, one)),
      BinaryExpression: (node) =>
        node.operator === '+' && [node.left, node.right].forEach((one) => check(one, one)),
      TSAsExpression: (node) => !isNamed(node) && check(node, node.expression),
      CallExpression(node) {
        const { callee, arguments: given } = node;
        if (loose.includes(callee.name) || callee.object?.name === 'JSON')
          given.forEach((one) => check(node, one));
        if (callee.type !== 'MemberExpression') return;
        const { object, property } = callee;
        if (object.name === 'Object' && property.name === 'assign' && isSeen(given[0])) {
          context.report({ node, message: 'This was opened to be seen. Name the right to change it.' });
        }
        const isText = ['toString', 'valueOf', 'join'].includes(property.name);
        if (isText || given.some(({ name }) => loose.includes(name))) check(node, object);
        if (changes.includes(property.name) && isSeen(object.object)) {
          context.report({ node, message: 'This was opened to be seen. Name the right to change it.' });
        }
        const isWhole = isAll(object) || (property.name === 'forEach' && isOfMap(object));
        if (looks.includes(property.name) && isWhole && given.some((one) => picks(one))) {
          context.report({ node: property, message: narrow });
        }
      },
      ForOfStatement({ right, body }) {
        if ((isOfMap(right) || isAll(right)) && picks(body, 1))
          context.report({ node: right, message: narrow });
      },
    };
  },
};
