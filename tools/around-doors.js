// A lint rule for the server. Only a door may turn an id from a request into a record, because it checks the person's
// rights (see docs/architecture.md). The rule finds code that converts such an id into a number or text, that searches
// all stored records for it, or that changes a record which was only opened with the right 'see'.

/** Functions that convert an id into a number or text. */
const CONVERTERS = ['Number', 'String', 'parseInt', 'parseFloat', 'BigInt'];
const TEXT_METHODS = ['toString', 'valueOf', 'join'];
/** Methods that change a list. */
const CHANGING_METHODS = ['push', 'unshift', 'pop', 'shift', 'splice', 'sort', 'reverse', 'fill'];
/** Methods that return a list of the same records, so the result may still contain all of them. */
const LIST_METHODS = ['filter', 'sort', 'toSorted', 'slice', 'reverse', 'toReversed'];
/** Methods with which code can look for a record. */
const SEARCH_METHODS = [
  'find',
  'findIndex',
  'findLast',
  'filter',
  'some',
  'every',
  'flatMap',
  'map',
  'forEach',
];
const ID_COMPARISONS = ['matchesId', 'matchesAnyId'];

const CONVERSION_MESSAGE = 'Only a door makes a number of an id in a request.';
const CHANGE_MESSAGE = 'This was opened to be seen. Name the right to change it.';
const SEARCH_MESSAGE =
  'Narrow this to what the person may see before you look for what they named, or use a door.';

/** TypeScript's internal flag for readonly fields of a mapped type. */
const READONLY = 8;

export default {
  create(context) {
    const { sourceCode } = context;
    const { parserServices } = sourceCode;
    const checker = parserServices.program.getTypeChecker();
    const typeOf = (node) => parserServices.getTypeAtLocation(node);

    /** Whether a value is an id from a request, or a list of them. */
    function isUntrustedId(type) {
      if (type.isUnionOrIntersection()) return type.types.some(isUntrustedId);
      if (type.symbol?.name === 'UntrustedId') return true;
      return checker.isArrayType(type) && checker.getTypeArguments(type).some(isUntrustedId);
    }

    function checkConversion(node, value) {
      if (isUntrustedId(typeOf(value))) {
        context.report({ node, message: CONVERSION_MESSAGE });
      }
    }

    /** Whether a record was opened with the right 'see'. All fields of such a record are readonly. */
    function isOpenedToBeSeen(node) {
      const fields = node ? checker.getPropertiesOfType(typeOf(node)) : [];
      return fields.length > 0 && fields.every(({ links }) => links?.checkFlags & READONLY);
    }

    /** If the node is the name of a constant, returns the expression that the constant stands for. */
    function resolveConstant(node) {
      if (node.type !== 'Identifier') return node;

      let scope = sourceCode.getScope(node);
      while (scope && !scope.set.has(node.name)) {
        scope = scope.upper;
      }
      const [definition] = scope?.set.get(node.name)?.defs ?? [];
      if (definition?.type !== 'Variable') return node;

      const { id, init } = definition.node;
      return id?.type === 'Identifier' && init ? init : node;
    }

    /** Whether a list contains all values of a map. Such a list was never reduced to what the person may see. */
    function containsAllRecords(node) {
      const expression = resolveConstant(node);
      if (expression.type === 'ArrayExpression') {
        return expression.elements.some(
          (element) => element?.type === 'SpreadElement' && isMap(element.argument),
        );
      }
      if (expression.type !== 'CallExpression') return false;

      const { callee, arguments: args } = expression;
      const { object, property } = callee;
      if (object?.name === 'Array') return isMap(args[0]);
      if (LIST_METHODS.includes(property?.name)) {
        const isReduced = args.some(dependsOnPerson);
        return !isReduced && containsAllRecords(object);
      }
      const calledFunction = resolveConstant(callee);
      return calledFunction.type === 'ArrowFunctionExpression' && containsAllRecords(calledFunction.body);
    }

    /**
     * Whether a condition depends on the person who sends the request. If it only depends on the record, it gives
     * everybody the same result and protects nothing.
     */
    function dependsOnPerson(condition) {
      const expression = resolveConstant(condition);
      const isFunction = expression.type.includes('Function');
      if (!isFunction) return expression.type === 'CallExpression';

      const outerNames = sourceCode.getScope(expression).through;
      return outerNames.some(
        ({ resolved }) => resolved && !['module', 'global'].includes(resolved.scope.type),
      );
    }

    function isMap(node) {
      return /^Map(Iterator)?$/.test(typeOf(node).symbol?.name);
    }

    /**
     * Whether the code compares ids from a request, directly or in a function that it calls. `maxCalls` is the number of
     * nested calls to follow.
     */
    function comparesIds(node, maxCalls = Infinity, checkedNodes = new Set()) {
      if (checkedNodes.has(node)) return false;
      checkedNodes.add(node);

      if (node.type !== 'Identifier') {
        const children = sourceCode.visitorKeys[node.type].flatMap((key) => node[key]);
        return children.some((child) => child && comparesIds(child, maxCalls, checkedNodes));
      }
      if (ID_COMPARISONS.includes(node.name)) return true;

      const expression = resolveConstant(node);
      const isPredicate =
        expression.type === 'ArrowFunctionExpression' ||
        (expression.type === 'CallExpression' && expression.callee.name === 'matchesAnyId');
      const canFollow = expression !== node && isPredicate && maxCalls > 0;
      return canFollow && comparesIds(expression, maxCalls - 1, checkedNodes);
    }

    function checkMethodCall(node) {
      const { callee, arguments: args } = node;
      const { object, property } = callee;
      const isAssignment = object.name === 'Object' && property.name === 'assign';
      if (isAssignment && isOpenedToBeSeen(args[0])) {
        context.report({ node, message: CHANGE_MESSAGE });
      }
      const convertsList = args.some(({ name }) => CONVERTERS.includes(name));
      if (TEXT_METHODS.includes(property.name) || convertsList) {
        checkConversion(node, object);
      }
      if (CHANGING_METHODS.includes(property.name) && isOpenedToBeSeen(object.object)) {
        context.report({ node, message: CHANGE_MESSAGE });
      }
      const searchesAllRecords = containsAllRecords(object) || (property.name === 'forEach' && isMap(object));
      if (
        SEARCH_METHODS.includes(property.name) &&
        searchesAllRecords &&
        args.some((arg) => comparesIds(arg))
      ) {
        context.report({ node: property, message: SEARCH_MESSAGE });
      }
    }

    return {
      UnaryExpression(node) {
        if (['+', '-', '~'].includes(node.operator)) {
          checkConversion(node, node.argument);
        }
      },
      TemplateLiteral(node) {
        node.expressions.forEach((expression) => checkConversion(expression, expression));
      },
      BinaryExpression(node) {
        if (node.operator === '+') {
          checkConversion(node.left, node.left);
          checkConversion(node.right, node.right);
        }
      },
      TSAsExpression(node) {
        if (!isUntrustedId(typeOf(node))) {
          checkConversion(node, node.expression);
        }
      },
      CallExpression(node) {
        const { callee, arguments: args } = node;
        const isConversion = CONVERTERS.includes(callee.name) || callee.object?.name === 'JSON';
        if (isConversion) {
          args.forEach((arg) => checkConversion(node, arg));
        }
        if (callee.type === 'MemberExpression') {
          checkMethodCall(node);
        }
      },
      ForOfStatement({ right, body }) {
        const goesThroughAllRecords = isMap(right) || containsAllRecords(right);
        if (goesThroughAllRecords && comparesIds(body, 1)) {
          context.report({ node: right, message: SEARCH_MESSAGE });
        }
      },
    };
  },
};
