#!/usr/bin/env python3
"""Describe the columns of a CSV file, or compare the groups of one."""
import argparse
import collections
import csv
import statistics


def load(path):
    for encoding in ("utf-8-sig", "gb18030"):
        try:
            with open(path, encoding=encoding, newline="") as file:
                sample = file.read(8192)
                file.seek(0)
                try:
                    dialect = csv.Sniffer().sniff(sample, delimiters=",;\t|")
                except csv.Error:
                    dialect = csv.excel
                return list(csv.DictReader(file, dialect=dialect))
        except UnicodeDecodeError:
            continue
    raise SystemExit("无法识别文件编码")


def number(text):
    try:
        return float((text or "").replace(",", "").replace("¥", "").strip().rstrip("%"))
    except ValueError:
        return None


def show(value):
    return f"{value:,.2f}".rstrip("0").rstrip(".")


def describe(rows):
    print(f"共 {len(rows)} 行，重复 {len(rows) - len({tuple(map(str, row.values())) for row in rows})} 行\n")
    for name in rows[0]:
        values = [row[name] for row in rows if (row[name] or "").strip()]
        numbers = [found for found in map(number, values) if found is not None]
        line = f"- {name}：缺失 {len(rows) - len(values)}"
        if values and len(numbers) >= 0.9 * len(values):
            line += f"，合计 {show(sum(numbers))}，平均 {show(statistics.fmean(numbers))}，中位数 {show(statistics.median(numbers))}"
            line += f"，范围 {show(min(numbers))} 到 {show(max(numbers))}"
            spread = statistics.pstdev(numbers)
            outliers = [value for value in numbers if spread and abs(value - statistics.fmean(numbers)) > 3 * spread]
            if outliers:
                line += "，可能异常：" + "、".join(map(show, outliers[:5]))
        else:
            common = collections.Counter(values).most_common(5)
            line += f"，{len(set(values))} 种取值，常见：" + "、".join(f"{value}×{count}" for value, count in common)
        print(line)


def compare(rows, group, value):
    for name in (group, value):
        if name not in rows[0]:
            raise SystemExit(f"没有名为 {name} 的列；现有：" + "、".join(rows[0]))
    groups = collections.defaultdict(list)
    for row in rows:
        found = number(row[value])
        if found is not None:
            groups[row[group] or "（空）"].append(found)
    total = sum(map(sum, groups.values())) or 1
    print(f"| {group} | 行数 | {value}合计 | 占比 | 平均 |\n|---|---|---|---|---|")
    for name, numbers in sorted(groups.items(), key=lambda item: -sum(item[1])):
        print(f"| {name} | {len(numbers)} | {show(sum(numbers))} | {sum(numbers) / total:.1%} | {show(statistics.fmean(numbers))} |")


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("file")
    parser.add_argument("--group")
    parser.add_argument("--value")
    options = parser.parse_args()
    rows = load(options.file)
    if not rows:
        raise SystemExit("表格没有数据行")
    if options.group and options.value:
        compare(rows, options.group, options.value)
    else:
        describe(rows)


if __name__ == "__main__":
    main()
