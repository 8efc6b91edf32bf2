/** Parses lines such as "VPN = access from outside". */
exports.readTerms = (text) => {
  const lines = text.split("\n").map((line) => line.split(/\s*=\s*(.*)/s));
  return new Map(lines.flatMap(([term, meaning]) => (term.trim() && meaning ? [[term.trim(), meaning.trim()]] : [])));
};

/** Returns the meanings of all known terms in a text, one per line. */
exports.explain = (text, terms) => {
  const words = new Set(text.match(/[\p{L}\p{N}]+/gu));
  return [...terms]
    .filter(([term]) => words.has(term))
    .map(([term, meaning]) => `${term}: ${meaning}`)
    .join("\n");
};
