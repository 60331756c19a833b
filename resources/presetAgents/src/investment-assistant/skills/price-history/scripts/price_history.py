"""Reads a table of prices and tells, for each column, how it did: return, volatility and the deepest fall."""
import csv
import json
import math
import sys
from datetime import date


def read_prices(path):
    with open(path, newline="", encoding="utf-8-sig") as file:
        rows = [row for row in csv.reader(file) if any(cell.strip() for cell in row)]
    if len(rows) < 3 or len(rows[0]) < 2:
        raise ValueError("表格至少需要一行名称、两行价格，以及日期和价格两列")
    columns = {}
    for position, name in enumerate(rows[0][1:], start=1):
        prices = []
        for number, row in enumerate(rows[1:], start=2):
            cell = row[position].strip().replace(",", "") if position < len(row) else ""
            if not cell:
                continue
            price = float(cell)
            if not price > 0 or math.isinf(price):
                raise ValueError(f"第 {number} 行的价格必须大于 0：{cell}")
            prices.append((date.fromisoformat(row[0].strip().replace("/", "-")), price))
        columns[name.strip() or f"第 {position} 列"] = sorted(prices)
    return columns


def find_deepest_fall(prices):
    peak = prices[0]
    fall, start, end = 0.0, None, None
    for day, price in prices:
        if price > peak[1]:
            peak = (day, price)
        elif price / peak[1] - 1 < fall:
            fall, start, end = price / peak[1] - 1, peak, day
    if start is None:
        return {"maxDrawdown": 0.0, "drawdownFrom": None, "drawdownTo": None, "recovered": None}
    recovered = next((day for day, price in prices if day > end and price >= start[1]), None)
    return {
        "maxDrawdown": round(fall, 4),
        "drawdownFrom": start[0].isoformat(),
        "drawdownTo": end.isoformat(),
        "recovered": recovered and recovered.isoformat(),
    }


def describe(prices):
    if len(prices) < 2:
        return {"error": "价格不足两个"}
    (first_day, first), (last_day, last) = prices[0], prices[-1]
    years = (last_day - first_day).days / 365.25
    if years <= 0:
        return {"error": "所有价格都是同一天的"}
    steps = [math.log(after / before) for (_, before), (_, after) in zip(prices, prices[1:])]
    mean = sum(steps) / len(steps)
    spread = math.sqrt(sum((step - mean) ** 2 for step in steps) / (len(steps) - 1)) if len(steps) > 1 else None
    return {
        "from": first_day.isoformat(),
        "to": last_day.isoformat(),
        "totalReturn": round(last / first - 1, 4),
        "yearlyReturn": round((last / first) ** (1 / years) - 1, 4) if years >= 0.99 else None,
        "yearlyVolatility": None if spread is None else round(spread * math.sqrt(len(steps) / years), 4),
        **find_deepest_fall(prices),
    }


def main():
    if hasattr(sys.stdout, "reconfigure"):
        sys.stdout.reconfigure(encoding="utf-8")
    if len(sys.argv) != 2:
        sys.exit("用法：python price_history.py 价格表.csv")
    try:
        answer = {name: describe(prices) for name, prices in read_prices(sys.argv[1]).items()}
    except (OSError, ValueError) as error:
        sys.exit(f"无法读取价格表：{error}")
    print(json.dumps(answer, ensure_ascii=False, indent=2))


if __name__ == "__main__":
    main()
