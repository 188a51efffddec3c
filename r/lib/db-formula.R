# R formulas as SQL, only where SQL gives exactly R's answer; everything else is "unsupported" and left to R.
# A term is its `sql` and the R `type` of its value.

.TVIK_SQL_TYPES <- c(logical = "BOOLEAN", integer = "INTEGER", double = "DOUBLE", character = "VARCHAR")

# Functions of one number. SQL raises an error where R answers NaN or -Inf, and its `log` has base 10.
.TVIK_SQL_MATH <- c(
  floor = "floor(%1$s)",
  ceiling = "ceil(%1$s)",
  exp = "exp(%1$s)",
  sqrt = "CASE WHEN %1$s < 0 THEN CAST('nan' AS DOUBLE) ELSE sqrt(%1$s) END",
  log = "CASE WHEN %1$s < 0 THEN CAST('nan' AS DOUBLE) WHEN %1$s = 0 THEN CAST('-inf' AS DOUBLE) ELSE ln(%1$s) END"
)
.TVIK_SQL_COMPARISONS <- c("==" = "=", "!=" = "<>", "<" = "<", "<=" = "<=", ">" = ">", ">=" = ">=")

.tvik_term <- function(type, template, ...) {
  list(type = type, sql = paste0("(", sprintf(template, ...), ")"))
}

.tvik_term_sql <- function(term, types) {
  if (term$type %in% types) term$sql else .tvik_unsupported(paste("not for values of type", term$type))
}

.tvik_term_double <- function(term) {
  sprintf("CAST(%s AS DOUBLE)", .tvik_term_sql(term, c("logical", "integer", "double")))
}

# `columns`: the R type of every column, NA where it has a class that SQL would ignore.
.tvik_formula_sql <- function(expr, columns) {
  if (is.symbol(expr)) {
    type <- unname(columns[as.character(expr)])
    if (is.na(type)) .tvik_unsupported(paste("no plain column:", as.character(expr)))
    return(.tvik_term(type, "%s", .tvik_qid(as.character(expr))))
  }
  if (!is.call(expr)) return(.tvik_constant_term(expr))
  name <- if (is.symbol(expr[[1L]])) as.character(expr[[1L]]) else .tvik_unsupported("not a plain function")
  is_base <- identical(get0(name, globalenv(), mode = "function"), get0(name, baseenv()))
  is_positional <- is.null(names(expr)) && all(nzchar(as.character(expr)))
  if (!is_base || !is_positional) .tvik_unsupported(paste("no plain call of", name))
  args <- lapply(as.list(expr)[-1L], .tvik_formula_sql, columns)
  term <- switch(as.character(length(args)),
    "1" = .tvik_unary_term(name, args[[1L]]),
    "2" = .tvik_binary_term(name, args[[1L]], args[[2L]], expr[[3L]]),
    "3" = if (name == "ifelse") .tvik_ifelse_term(args[[1L]], args[[2L]], args[[3L]])
  )
  term %||% .tvik_unsupported(paste("no exact SQL for", name))
}

.tvik_constant_term <- function(value) {
  type <- typeof(value)
  if (!type %in% names(.TVIK_SQL_TYPES) || is.na(value)) .tvik_unsupported("no plain constant")
  text <- if (is.double(value)) sprintf("%.17g", value) else as.character(value)
  .tvik_term(type, "CAST(%s AS %s)", .tvik_literal(text), .TVIK_SQL_TYPES[[type]])
}

.tvik_unary_term <- function(name, x) {
  if (name %in% names(.TVIK_SQL_MATH)) return(.tvik_term("double", .TVIK_SQL_MATH[[name]], .tvik_term_double(x)))
  switch(name,
    "(" = x,
    "-" = .tvik_term(x$type, "- %s", .tvik_term_sql(x, c("integer", "double"))),
    "!" = .tvik_term("logical", "NOT %s", .tvik_term_sql(x, "logical")),
    abs = .tvik_term(x$type, "abs(%s)", .tvik_term_sql(x, c("integer", "double"))),
    is.na = .tvik_term("logical", if (x$type == "double") "coalesce(isnan(%s), TRUE)" else "%s IS NULL", x$sql),
    nchar = .tvik_term("integer", "CAST(length(%s) AS INTEGER)", .tvik_term_sql(x, "character"))
  )
}

.tvik_binary_term <- function(name, x, y, y_expr) {
  if (name %in% names(.TVIK_SQL_COMPARISONS)) return(.tvik_comparison_term(name, x, y))
  switch(name,
    "+" = ,
    "-" = ,
    "*" = .tvik_arithmetic_term(name, x, y),
    "/" = .tvik_term("double", "%s / %s", .tvik_term_double(x), .tvik_term_double(y)),
    # R answers 1 for NA^0 and 1^NA.
    "^" = if (is.numeric(y_expr) && y_expr %in% 1:64) .tvik_term("double", "pow(%s, %s)", .tvik_term_double(x), y$sql),
    "&" = .tvik_term("logical", "%s AND %s", .tvik_term_sql(x, "logical"), .tvik_term_sql(y, "logical")),
    "|" = .tvik_term("logical", "%s OR %s", .tvik_term_sql(x, "logical"), .tvik_term_sql(y, "logical"))
  )
}

.tvik_arithmetic_term <- function(operator, x, y) {
  term <- .tvik_term("double", "%s %s %s", .tvik_term_double(x), operator, .tvik_term_double(y))
  if ("double" %in% c(x$type, y$type)) return(term)
  # An integer overflow is NA in R and an error in SQL.
  .tvik_term("integer", "CASE WHEN abs(%1$s) <= 2147483647 THEN CAST(%1$s AS INTEGER) END", term$sql)
}

# SQL orders texts by their bytes, and takes NaN for the greatest number.
.tvik_comparison_term <- function(name, x, y) {
  texts <- x$type == "character" && y$type == "character" && name %in% c("==", "!=")
  operand <- function(term) {
    if (texts) term$sql else sprintf("nullif(%s, CAST('nan' AS DOUBLE))", .tvik_term_double(term))
  }
  .tvik_term("logical", "%s %s %s", operand(x), .TVIK_SQL_COMPARISONS[[name]], operand(y))
}

# A missing condition gives a missing value, not the second branch.
.tvik_ifelse_term <- function(condition, yes, no) {
  template <- "CASE %s WHEN TRUE THEN %s WHEN FALSE THEN %s END"
  .tvik_term(yes$type, template, .tvik_term_sql(condition, "logical"), yes$sql, .tvik_term_sql(no, yes$type))
}
