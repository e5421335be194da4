# Makes the tables of README.md from the benchmarks' results (JSON, one key a line) and tables.txt, which says
# what stands in them.

function trim(text) {
  gsub(/^ +| +$/, "", text)
  return text
}

# The results: value[benchmark, key]. A name ends before the options of its run.
FILENAME ~ /json$/ {
  split($0, part, /": /)
  key = substr(part[1], index(part[1], "\"") + 1)
  text = part[2]
  sub(/,$/, "", text)
  if (key == "name") {
    name = substr(text, 2, length(text) - 2)
    sub(/\/(min_time|iterations|manual_time).*/, "", name)
    names[++count] = name
  } else if (name != "") {
    value[name, key] = text
  }
  next
}

# "Benchmark" is the time of one item, in seconds; "Benchmark:counter unit" is what its counter says.
function figure(what, part) {
  split(what, part, /[: ]/)
  name = part[1]
  if (part[2] != "") return value[name, part[2]]
  if ((name, "items_per_second") in value) return 1 / value[name, "items_per_second"]
  if ((name, "each") in value) return value[name, "each"]
  scale = value[name, "time_unit"] == "\"ms\"" ? 1e-3 : value[name, "time_unit"] == "\"us\"" ? 1e-6 : 1e-9
  return value[name, "cpu_time"] * scale
}

function rounded(x) { return x >= 99.95 ? sprintf("%.0f", x) : x >= 9.995 ? sprintf("%.1f", x) : sprintf("%.2f", x) }

function shown(what, part, x, unit) {
  if (what == "") return ""
  x = figure(what)
  if (x == "") return "?"
  split(what, part, / /)
  unit = part[2]
  if (unit == "ns") x *= 1e-9
  if (unit == "" || unit == "s" || unit == "ns") {
    if (x < 1e-6) return rounded(x * 1e9) " ns"
    if (x < 1e-3) return rounded(x * 1e6) " µs"
    if (x < 1) return rounded(x * 1e3) " ms"
  }
  if (unit == "%") return rounded(x * 100) " %"
  if (unit == "length") return sprintf("%.1e", x)
  return sprintf(unit == "tolerances" ? "%.1f %s" : "%.0f %s", x, unit)
}

function row(title, what, baseline, limit, ratio) {
  if (baseline != "" && figure(baseline)) {
    ratio = figure(what) / figure(baseline)
    ratio = limit != "" && ratio > limit ? "**" rounded(ratio) "**" : rounded(ratio)
  }
  print "| " title " | " shown(what) " | " shown(baseline) " | " ratio " | " limit " |"
}

/\|/ {
  split($0, column, "|")
  title = trim(column[1])
  what = trim(column[2])
  if (!inTable) print "| | figure | baseline | ratio | at most |\n|---|---|---|---|---|"
  inTable = 1
  if (!index(what, "*")) {
    row(title, what, trim(column[3]), trim(column[4]))
    next
  }
  # A row for each benchmark that the figure's name fits, with what stands for its star.
  at = index(what, "*")
  split(substr(what, at + 1), tail, /[: ]/)
  for (i = 1; i <= count; ++i) {
    star = substr(names[i], at, length(names[i]) - at + 1 - length(tail[1]))
    if (star == "" || names[i] != substr(what, 1, at - 1) star tail[1]) continue
    split($0, column, "|")
    for (c in column) gsub(/\*/, star, column[c])
    row(trim(column[1]), trim(column[2]), trim(column[3]), trim(column[4]))
  }
  next
}
{
  inTable = 0
  print
}
